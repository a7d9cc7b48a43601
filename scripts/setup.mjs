// Brings what a command needs before it runs. Works with nothing but Node.js, and says nothing when all is there.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { systemPackages } from './debian-packages.mjs';
import { run, runQuietly, Sorry } from './run.mjs';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
/** While `npm start` runs a service, this says where. */
export const runningNote = join(root, '.local/running.json');

/** @param {(keyof typeof systemPackages)[]} groups the system packages that the command uses */
export async function setUp(groups) {
  // The tools that build the application take these for a part of an address, or of a list of folders.
  const [character] = /[#?:]/.exec(root) ?? [];
  if (character) throw new Sorry(`Tavirn can't run from a folder with "${character}" in its path: ${root}`);
  // As after a log-out, which takes the session's own folder along.
  if (!existsSync(tmpdir())) for (const name of ['TMPDIR', 'TMP', 'TEMP']) delete process.env[name];
  const complete = npmPackagesComplete();
  if (process.platform === 'linux') await installSystemPackages(complete ? groups : ['install', ...groups]);
  if (!complete) await installNpmPackages();
}

/** Compares what npm installed with the lock file, and loads the one binding that depends on the Node.js version. */
export function npmPackagesComplete() {
  const packages = (file) => JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
  try {
    const installed = packages('node_modules/.package-lock.json');
    for (const [path, wanted] of Object.entries(packages('package-lock.json'))) {
      const found = installed[path];
      if (path && (found ? found.version !== wanted.version : !wanted.optional)) return false;
    }
    const Database = createRequire(join(root, 'package.json'))('better-sqlite3');
    new Database(':memory:').close();
    return true;
  } catch {
    return false;
  }
}

async function installNpmPackages() {
  console.log('Installing the npm packages. The first time takes a minute or two.');
  // With the headers that came with Node.js the SQLite binding compiles without a download.
  const prefix = dirname(dirname(process.execPath));
  const headers = existsSync(join(prefix, 'include/node/node.h')) ? { npm_config_nodedir: prefix } : {};
  const code = await run('npm', ['ci', '--loglevel=error'], { cwd: root, env: { ...process.env, ...headers } });
  if (code !== 0) throw new Sorry('The npm packages could not be installed; npm says why above.');
}

async function installSystemPackages(groups) {
  const missing = groups.flatMap((group) => systemPackages[group]).filter((wanted) => !present(wanted));
  if (!missing.length) return;
  const names = missing.map(({ name }) => name);
  const byHand = `as root: apt-get update && apt-get install ${names.join(' ')}`;
  console.log('Tavirn needs these system packages:');
  for (const { name, why } of missing) console.log(`  ${name.padEnd(25)} ${why}`);

  const root = process.getuid() === 0;
  if (!onPath('apt-get') || (!root && !onPath('sudo'))) {
    const how = onPath('apt-get') ? byHand : 'under the names your system uses.';
    throw new Sorry(`Please install them ${how}\nThen run this command again.`);
  }
  console.log(
    root
      ? 'Installing them; this can take a few minutes.'
      : 'Installing them through sudo, which may ask for your password.',
  );
  const privileged = (...command) => {
    const env = ['env', 'DEBIAN_FRONTEND=noninteractive'];
    const [program, ...args] = root ? [...env, ...command] : ['sudo', ...env, ...command];
    return runQuietly(program, args);
  };
  // An outdated list may still do, so only the installation itself decides.
  await privileged('apt-get', 'update', '-qq');
  const { output } = await privileged('apt-get', 'install', '-y', '-qq', '--no-install-recommends', ...names);
  if (!missing.every(present)) {
    throw new Sorry(`${output}\nThey could not be installed. Please try ${byHand}`);
  }
}

function present({ command, typelib, file }) {
  if (command) return onPath(command);
  if (file) return existsSync(file);
  const libraries = ['/usr/lib', '/usr/lib64', '/usr/local/lib'];
  if (existsSync('/usr/lib')) libraries.push(...readdirSync('/usr/lib').map((name) => join('/usr/lib', name)));
  return libraries.some((folder) => existsSync(join(folder, 'girepository-1.0', `${typelib}.typelib`)));
}

/** Also where an ordinary user's PATH doesn't lead. */
function onPath(command) {
  const folders = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin', '/sbin'];
  return folders.some((folder) => folder && existsSync(join(folder, command)));
}

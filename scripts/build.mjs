// Builds everything into dist/: each part only when one of the files it was made from has changed.
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { main, Sorry } from './run.mjs';
import { buildRuntimePrograms } from './runtime-programs.mjs';
import { root } from './setup.mjs';

/** Native modules stay files of their own. */
const external = ['better-sqlite3', '@napi-rs/keyring'];
/** Bundled packages of the older module kind ask for Node's own modules and for their folder at run time. */
const banner = {
  js: `import { createRequire as bundledRequire } from 'node:module';
const require = bundledRequire(import.meta.url);
const __dirname = import.meta.dirname;`,
};
/** Of its two forms, the one from which unused parts can be left out: that is nearly all of it. */
const alias = { '@larksuiteoapi/node-sdk': './node_modules/@larksuiteoapi/node-sdk/es/index.js' };
const node = { platform: 'node', format: 'esm', target: 'node20', external, banner, alias, sourcemap: true };

/** Each part makes its files and tells which ones it read. */
const parts = {
  // In parts, since the window's helper starts before most of the application is read.
  main: () => script('app/main.ts', 'main', { ...node, splitting: true, chunkNames: 'main-[hash]' }),
  'storage-worker': () => script('app/lib/repositories/storage/upgrade/worker.ts', 'storage-worker', node),
  // The Bridge: each of its commands reads only what it needs.
  receiver: () => script('bridge/main.ts', 'receiver', { ...node, splitting: true, chunkNames: 'receiver-[hash]' }),
  service: () => script('service/main.ts', 'service', node),
  openclaw: () => script('service/agents/openclaw/main.ts', 'openclaw', node),
  claude: () => script('service/agents/claude/main.ts', 'claude', node),
  codex: () => script('service/agents/codex/main.ts', 'codex', node),
  dsh: () => script('service/agents/dsh/main.ts', 'dsh', node),
  follower: () => script('service/agents/follower.ts', 'follower', node),
  async 'runtime-programs'() {
    bundler = await import('esbuild');
    return buildRuntimePrograms(bundler, join(root, 'dist'));
  },
  'bridge-script': () => script('app/shell/page-side/entry.ts', 'bridge-script', { format: 'iife' }),
  programs: () => [
    ...copy('app/shell/platform', '', (name) => name.endsWith('.mjs')),
    ...copy('app/shell/linux/gjs', 'gjs', () => true),
    ...copy('app/integrations/openclaw', 'integrations/openclaw', (name) => /\.(mjs|json)$/.test(name)),
    ...copy('service/agents/hermes', 'hermes', (name) => !name.endsWith('.ts')),
  ],
  window: buildWindow,
};

/** The service on this computer and the agents to try the application with. Packages don't have them. */
export const forTrying = ['service', 'openclaw', 'claude', 'codex', 'dsh', 'follower', 'hermes'];

let bundler;

export async function build() {
  writeLauncher();
  const all = Object.entries(parts).map(async ([name, make]) => {
    const record = recordOf(name);
    if (unchanged(record)) return;
    rmSync(record, { force: true });
    const started = Date.now();
    const files = [...(await make()), 'package-lock.json', 'scripts/build.mjs'];
    mkdirSync(join(root, 'dist/.inputs'), { recursive: true });
    writeFileSync(record, JSON.stringify(Object.fromEntries(files.map((file) => [file, version(file, started)]))));
  });
  const results = await Promise.allSettled(all);
  // Its process would stay as long as the application.
  await bundler?.stop();
  const failures = results.filter(({ status }) => status === 'rejected');
  if (failures.length) throw new Sorry(failures.map(({ reason }) => reason.message).join('\n\n'));
}

/** Whether `build` would leave everything as it is. */
export const isBuilt = () => Object.keys(parts).every((name) => unchanged(recordOf(name)));

const recordOf = (name) => join(root, 'dist/.inputs', `${name}.json`);

/** Vitest calls it before the tests of the whole application. */
export { build as setup };

/**
 * The Bridge as one executable. The shell gives way to Node, which then gets the signals itself. The port is for a
 * signal that comes before the program can take it: Node then opens its debugger, which the program closes.
 */
function writeLauncher() {
  const quoted = (path) => `'${path.replaceAll("'", `'\\''`)}'`;
  const program = join(root, 'dist/receiver.js');
  const options = '--no-warnings --inspect-port=0';
  const text = `#!/bin/sh\nexec ${quoted(process.execPath)} ${options} ${quoted(program)} "$@"\n`;
  const file = join(root, 'bin/bridge');
  mkdirSync(join(root, 'bin'), { recursive: true });
  // In one step, since it may be starting just now.
  writeFileSync(`${file}.${process.pid}`, text, { mode: 0o755 });
  renameSync(`${file}.${process.pid}`, file);
}

async function script(entry, name, options) {
  bundler = await import('esbuild');
  const { metafile } = await bundler.build({
    entryPoints: [{ in: entry, out: name }],
    outdir: 'dist',
    bundle: true,
    metafile: true,
    absWorkingDir: root,
    logLevel: 'silent',
    ...options,
  });
  for (const file of readdirSync(join(root, 'dist'))) {
    if (file.startsWith(`${name}-`) && !(`dist/${file}` in metafile.outputs)) rmSync(join(root, 'dist', file));
  }
  return Object.keys(metafile.inputs);
}

function copy(from, to, wanted) {
  const names = readdirSync(join(root, from)).filter(wanted);
  for (const name of names) cpSync(join(root, from, name), join(root, 'dist', to, name), { recursive: true });
  return [from, ...names.map((name) => join(from, name))];
}

async function buildWindow() {
  const { build: bundle } = await import('vite');
  const read = new Set(['vite.config.ts', 'window/index.html']);
  const note = {
    name: 'note-inputs',
    buildEnd() {
      for (const id of this.getModuleIds()) {
        const file = relative(root, id.split('?')[0]);
        if (/^(app|window|node_modules)\//.test(file)) read.add(file);
      }
    },
  };
  await bundle({
    configFile: join(root, 'vite.config.ts'),
    root: join(root, 'window'),
    plugins: [note],
    logLevel: 'error',
  });
  return [...read];
}

function unchanged(record) {
  try {
    const files = Object.entries(JSON.parse(readFileSync(record, 'utf8')));
    return files.every(([file, known]) => version(file) === known);
  } catch {
    return false;
  }
}

/** What was saved while the build ran may have missed it, and counts as changed. */
function version(file, before = Infinity) {
  const { mtimeMs, size } = statSync(join(root, file));
  return mtimeMs < before ? `${mtimeMs} ${size}` : '';
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await main(build);

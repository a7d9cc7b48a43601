// The programs that run inside other agents, and the one through which the Bridge reaches these.
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { root } from './setup.mjs';

const agents = 'app/lib/host/runtimes';
const sources = 'app/integrations/local-runtime-origin';
const plugin = 'integrations/local-runtime-origin';

/** What is copied into an agent's folders has no extension there, and finds the others beside itself. */
const shipped = {
  [`${plugin}/binding`]: `${sources}/binding.ts`,
  [`${plugin}/cli`]: `${sources}/cli.ts`,
  [`${plugin}/codex-observer`]: `${agents}/codex/observer.ts`,
  'lib/claude-desktop-runtime': `${sources}/claude-desktop-runtime.ts`,
  'lib/host/claude-desktop-hook': `${sources}/claude-desktop-hook.ts`,
  'lib/host/deepseek-origin': `${agents}/deepseek-harness/plugin.ts`,
  'lib/host/opencode-origin': `${agents}/opencode/plugin.ts`,
};
/** Bundled packages of the older module kind ask for Node's own modules at run time. */
const require =
  "import { createRequire as bundledRequire } from 'node:module'; const require = bundledRequire(import.meta.url);";
const driver = `${agents}/driver/program.ts`;
const hermes = {
  from: `${agents}/hermes/plugin`,
  to: 'integrations/hermes-origin',
  files: ['plugin.yaml', '__init__.py', 'identity.py', 'package.json'],
};

/** Gives the files that it read. */
export async function buildRuntimePrograms({ build }, folder) {
  const bundle = (entry, output, options) =>
    build({
      ...{ entryPoints: [entry], outfile: join(folder, output), absWorkingDir: root, metafile: true },
      ...{ bundle: true, platform: 'node', target: 'node20', logLevel: 'silent', ...options },
    });
  const results = await Promise.all([
    ...Object.entries(shipped).map(([output, entry]) =>
      bundle(entry, output, { format: 'cjs', plugins: [othersStayFiles(output)] }),
    ),
    bundle(driver, 'lib/runtime-driver.js', { format: 'esm', banner: { js: require } }),
  ]);
  describePlugin(join(folder, plugin));
  const hermesPlugin = join(folder, hermes.to);
  for (const name of hermes.files) cpSync(join(root, hermes.from, name), join(hermesPlugin, name));
  writePlan(hermesPlugin);
  const hermesFiles = hermes.files.map((name) => `${hermes.from}/${name}`);
  const others = [`${sources}/package.json`, 'scripts/runtime-programs.mjs', ...hermesFiles];
  return [...others, ...results.flatMap(({ metafile }) => Object.keys(metafile.inputs))];
}

const othersStayFiles = (own) => ({
  name: 'others-stay-files',
  setup(building) {
    building.onResolve({ filter: /^\.\.?\/.*\.js$/ }, ({ path, resolveDir, kind }) => {
      const source = relative(root, join(resolveDir, path)).replace(/\.js$/, '.ts');
      const [output] = Object.entries(shipped).find(([, entry]) => entry === source) ?? [];
      if (!output || output === own || kind === 'entry-point') return undefined;
      const from = relative(dirname(own), output);
      return { path: from.startsWith('.') ? from : `./${from}`, external: true };
    });
  },
});

/** Its package file names the library that the application itself has. */
function describePlugin(folder) {
  const read = (file) => JSON.parse(readFileSync(join(root, file), 'utf8'));
  const about = { ...read(`${sources}/package.json`), dependencies: { ws: read('package.json').dependencies.ws } };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'package.json'), JSON.stringify(about, null, 2));
  writePlan(folder);
}

/** Tells the digest of each file of a plugin's release. */
function writePlan(folder) {
  const about = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  const files = [...about.files.filter((name) => name !== 'update-plan.json'), 'package.json'];
  const digest = (name) =>
    createHash('sha256')
      .update(readFileSync(join(folder, name)))
      .digest('hex');
  const artifacts = Object.fromEntries(files.map((name) => [name, digest(name)]));
  const plan = { packageName: about.name, version: about.version, artifacts };
  writeFileSync(join(folder, 'update-plan.json'), JSON.stringify(plan, null, 2));
}

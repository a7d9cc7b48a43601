// The programs that run inside other agents, and the one through which the Bridge reaches these.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { root } from './setup.mjs';

const sources = 'app/integrations/local-runtime-origin';
const plugin = 'integrations/local-runtime-origin';

/** What is copied into an agent's folders has no extension there, and finds the others beside itself. */
const shipped = {
  [`${plugin}/binding`]: `${sources}/binding.ts`,
  [`${plugin}/cli`]: `${sources}/cli.ts`,
  'lib/claude-desktop-runtime': `${sources}/claude-desktop-runtime.ts`,
  'lib/host/claude-desktop-hook': `${sources}/claude-desktop-hook.ts`,
};
const driver = 'app/lib/host/runtimes/driver/program.ts';

/** Gives the files that it read. */
export async function buildRuntimePrograms(folder = join(root, 'dist')) {
  const { build } = await import('esbuild');
  const bundle = (entry, output, options) =>
    build({
      ...{ entryPoints: [entry], outfile: join(folder, output), absWorkingDir: root, metafile: true },
      ...{ bundle: true, platform: 'node', target: 'node20', logLevel: 'silent', ...options },
    });
  const results = await Promise.all([
    ...Object.entries(shipped).map(([output, entry]) =>
      bundle(entry, output, { format: 'cjs', plugins: [othersStayFiles(output)] }),
    ),
    bundle(driver, 'lib/runtime-driver.js', { format: 'esm' }),
  ]);
  describePlugin(join(folder, plugin));
  return [`${sources}/package.json`, ...results.flatMap(({ metafile }) => Object.keys(metafile.inputs))];
}

const othersStayFiles = (own) => ({
  name: 'others-stay-files',
  setup(building) {
    building.onResolve({ filter: /^\.\/.*\.js$/ }, ({ path, resolveDir, kind }) => {
      const source = relative(root, join(resolveDir, path)).replace(/\.js$/, '.ts');
      const [output] = Object.entries(shipped).find(([, entry]) => entry === source) ?? [];
      if (!output || output === own || kind === 'entry-point') return undefined;
      const from = relative(dirname(own), output);
      return { path: from.startsWith('.') ? from : `./${from}`, external: true };
    });
  },
});

/** Its package file names the library that the application itself has, and the plan tells each file's digest. */
function describePlugin(folder) {
  const read = (file) => JSON.parse(readFileSync(join(root, file), 'utf8'));
  const about = { ...read(`${sources}/package.json`), dependencies: { ws: read('package.json').dependencies.ws } };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'package.json'), JSON.stringify(about, null, 2));
  const files = [...about.files.filter((name) => name !== 'update-plan.json'), 'package.json'];
  const digest = (name) => createHash('sha256').update(readFileSync(join(folder, name))).digest('hex');
  const artifacts = Object.fromEntries(files.map((name) => [name, digest(name)]));
  const plan = { packageName: about.name, version: about.version, artifacts };
  writeFileSync(join(folder, 'update-plan.json'), JSON.stringify(plan, null, 2));
}

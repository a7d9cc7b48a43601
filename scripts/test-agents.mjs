// `npm run test:agents`: the road of feedback through real agents, which it installs from npm for that. A name takes one
// of them: `npm run test:agents -- codex`.
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { main, run, runQuietly, Sorry } from './run.mjs';
import { root, setUp } from './setup.mjs';

/** OpenClaw needs a newer Node.js than Tavirn. */
const packages = {
  node: 'node@24.24.0',
  openclaw: 'openclaw@2026.9.6',
  'claude-code': '@anthropic-ai/claude-code@2.1.358',
  codex: '@openai/codex@0.177.3',
};
const installed = join(root, '.setup/agents');
/**
 * The front of any command that is to run apart: the script, then the root and this Node.js as its
 * first arguments. The program to start follows them.
 */
const apart = [join(root, 'test/real/apart.sh'), root, process.execPath];

await main(async () => {
  // The first word is taken for the agent, so options for Vitest can only come after a name:
  // `codex --bail=1` works, `--bail=1` alone is refused as an unknown agent.
  const [agent, ...options] = process.argv.slice(2);
  if (agent && !(agent in packages)) throw new Sorry(`There is no agent "${agent}", only ${agents().join(', ')}.`);
  await setUp(['agents', 'real']);
  // `true` does nothing itself, so a failure means that the separation doesn't work here. This
  // comes out before anything is installed.
  const allowed = await runQuietly('sh', [...apart, 'true']);
  if (allowed.code !== 0) {
    const why = allowed.output.trim().split('\n').at(-1);
    throw new Sorry(`Real agents only run apart from this computer, and the system doesn't allow that: ${why}`);
  }
  // Node.js comes first, since the other installations put its folder at the front of their PATH.
  for (const name of ['node', ...(agent ? [agent] : agents())]) await install(name);

  const vitest = [
    'node_modules/vitest/vitest.mjs',
    'run',
    '--config=test/real/vitest.config.mjs',
    '--configLoader=native',
  ];
  const chosen = agent ? ['--testNamePattern', `^${agent}$`] : [];
  return run('sh', [...apart, 'node', ...vitest, ...chosen, ...options], { cwd: root });
});

function agents() {
  return Object.keys(packages).filter((name) => name !== 'node');
}

async function install(name) {
  const folder = join(installed, packages[name].replaceAll('/', '-'));
  if (existsSync(folder)) return;
  console.log(`Installing ${packages[name]}.`);
  // npm fills this folder, which gets its final name only after success. So an installation that
  // broke off is never taken for a finished one, and the next run starts it afresh.
  const half = `${folder}.new`;
  rmSync(half, { recursive: true, force: true });
  mkdirSync(half, { recursive: true });
  // While Node.js itself is being installed this doesn't exist yet, and the search goes on to the
  // usual PATH.
  const newer = join(installed, packages.node, 'node_modules/node/bin');
  const args = ['install', '--no-audit', '--no-fund', '--loglevel=error', `--prefix=${half}`, packages[name]];
  const env = { ...process.env, PATH: [newer, process.env.PATH].join(delimiter) };
  if ((await run('npm', args, { cwd: half, env })) !== 0) throw new Sorry(`npm could not install ${packages[name]}.`);
  renameSync(half, folder);
}

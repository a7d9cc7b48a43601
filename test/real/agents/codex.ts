/*
 * Sets up Codex in a home of its own with a scripted model provider, and gives the tests terminals
 * in a trusted Git folder. allow accepts the new hooks once; after that, every terminal from open
 * is watched in the background for questions about Tavirn's tools. When the test finishes, the
 * watching stops and processes that were started with this CODEX_HOME are ended.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { endNow, startedWith } from '../../support/processes.js';
import { createTerminals, type Terminal } from '../terminal.js';
import { environmentOf, programOf, type RealAgent, type Surroundings } from './agent.js';

interface RealCodex extends RealAgent<Terminal> {
  open(...args: string[]): Promise<Terminal>;
}

export function installCodex({ home, model }: Surroundings): RealCodex {
  const state = join(home, '.codex');
  const garden = join(home, 'garden');
  for (const folder of ['bin', 'garden', '.codex']) mkdirSync(join(home, folder), { recursive: true });
  symlinkSync(programOf('@openai-codex', '.bin/codex'), join(home, 'bin/codex'));
  // The folder is quoted in its table heading because a bare TOML key can't hold slashes, and a
  // dot would split it.
  const settings = `model_provider = "scripted"
check_for_update_on_startup = false
[analytics]
enabled = false
[feedback]
enabled = false
[features]
daemon_updates = false
[model_providers.scripted]
name = "scripted"
base_url = "${model.address}/v1"
wire_api = "responses"
experimental_bearer_token = "made-up"
[projects."${garden}"]
trust_level = "trusted"
`;
  writeFileSync(join(state, 'config.toml'), settings);
  const env = { ...environmentOf(home), CODEX_HOME: state };
  execFileSync('git', ['init', '--quiet'], { cwd: garden, env });
  // Its app server outlives the terminals.
  onTestFinished(() => endNow(startedWith(`CODEX_HOME=${state}`)));

  const start = createTerminals({ cwd: garden, env });
  let done = false;
  // Without this flag the loops in agree would go on after the test. Each one notices it after its
  // current pause, at most about half a second later.
  onTestFinished(() => void (done = true));

  /** Its user allows Tavirn's tools for good, whenever Codex asks. */
  async function agree({ screen, press }: Terminal) {
    for (; !done; await pause(500)) if (/Allow the tavirn MCP server/.test(screen())) await press('3');
  }

  return {
    async open(...args) {
      const terminal = start(['codex', ...args].join(' '), '/quit');
      await terminal.shows(/Ask Codex/);
      // Not awaited, since agree runs until the test is over and open would never return.
      void agree(terminal);
      return terminal;
    },
    async allow() {
      const terminal = start('codex', '/quit');
      // The exact number is part of the wait: if Tavirn set up five or seven hooks, this step
      // would not get past here.
      await terminal.shows(/6 hooks are new/);
      await terminal.press('2');
      await terminal.press('Enter');
      await terminal.shows(/Ask Codex/);
      await terminal.close();
    },
    async damage() {
      // Takes away both the hooks and the entry for the tools. rmSync throws when the file isn't
      // there, so Tavirn must have been added before.
      rmSync(join(state, 'hooks.json'));
      execFileSync('codex', ['mcp', 'remove', 'tavirn'], { cwd: garden, env });
    },
  };
}

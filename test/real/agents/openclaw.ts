/*
 * Sets up OpenClaw in a home of its own and speaks to it through its gateway. The settings are
 * written first; start spawns the gateway and waits for its health, and conversations then send
 * their messages as gateway calls from the command line. stop, configure and start can follow one
 * another to change settings, as all of them share the same gateway variable and configuration
 * file. Whatever was started with this HOME is ended when the test finishes.
 */
import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished } from 'vitest';
import { readJSON } from '../../../service/agents/files.js';
import { endNow, startedWith } from '../../support/processes.js';
import { environmentOf, programOf, type Conversation, type RealAgent, type Surroundings } from './agent.js';

/**
 * The port is fixed, so two of these gateways can't run side by side on one machine.
 */
const port = 18789;
const patience = { timeout: 300_000, interval: 500 };

export interface RealOpenClaw extends RealAgent {
  start(): Promise<void>;
  stop(): Promise<void>;
  /** Before it starts. */
  configure(settings: object): void;
}

export function installOpenClaw({ home, model }: Surroundings): RealOpenClaw {
  const state = join(home, '.openclaw');
  for (const folder of ['bin', '.openclaw']) mkdirSync(join(home, folder), { recursive: true });
  symlinkSync(programOf('openclaw', '.bin/openclaw'), join(home, 'bin/openclaw'));
  // It needs a newer one than Tavirn.
  symlinkSync(programOf('node', 'node/bin/node'), join(home, 'bin/node'));
  // environmentOf puts the home's bin folder first in PATH, so both links above are found before
  // anything under /usr/bin.
  const env = {
    ...environmentOf(home),
    OPENCLAW_NO_AUTO_UPDATE: '1',
    OPENCLAW_DISABLE_BONJOUR: '1',
    OPENCLAW_NO_RESPAWN: '1',
    DO_NOT_TRACK: '1',
    npm_config_offline: 'true',
  };
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  const about = { id: 'scripted', name: 'scripted', reasoning: false, input: ['text', 'image'], cost };
  const models = [{ ...about, contextWindow: 200_000, maxTokens: 4096 }];
  const provider = { baseUrl: `${model.address}/v1`, apiKey: 'made-up', api: 'openai-completions', models };
  const defaults = {
    model: { primary: 'scripted/scripted' },
    heartbeat: { every: '0m' },
    skipBootstrap: true,
    // It attaches no pictures from elsewhere.
    workspace: home,
  };
  const settings = {
    gateway: { mode: 'local', port, bind: 'loopback', auth: { mode: 'token', token: 'a-made-up-token-for-this-test' } },
    update: { checkOnStart: false },
    agents: { defaults },
    models: { providers: { scripted: provider } },
  };
  const configuration = join(state, 'openclaw.json');
  writeFileSync(configuration, JSON.stringify(settings));

  let gateway: ChildProcess | undefined;
  onTestFinished(() => endNow(startedWith(`HOME=${home}`)));
  const run = promisify(execFile);
  // The promise rejects when the command exits with an error or runs longer than five minutes;
  // otherwise it gives the command's output.
  const call = (method: string, params: object, ...more: string[]) => {
    const args = ['gateway', 'call', method, '--params', JSON.stringify(params), '--json', ...more];
    return run('openclaw', args, { env, timeout: 300_000 });
  };

  return {
    async start() {
      gateway = spawn('openclaw', ['gateway', 'run'], { env, stdio: 'ignore' });
      // A gateway that isn't up yet makes the call reject. That counts as false here, so the poll
      // tries again instead of failing.
      const answers = () => call('health', {}).then(Boolean, () => false);
      await expect.poll(answers, patience).toBe(true);
    },
    async stop() {
      // The listener is set before the kill, so the exit can't be missed. This needs a start
      // before it, as there is no process otherwise.
      const ended = once(gateway!, 'exit');
      gateway!.kill();
      await ended;
    },
    configure(change) {
      // Merges top-level keys only: { tools: … } leaves gateway and models alone, but a change
      // with agents would replace all of the defaults above.
      writeFileSync(configuration, JSON.stringify({ ...readJSON<object>(configuration), ...change }));
    },
    async open() {
      // Opening only makes up a key. Nothing reaches the gateway until the first message is typed.
      const sessionKey = `agent:main:${randomUUID()}`;
      const conversation: Conversation = {
        async type(message) {
          const order = { sessionKey, message, idempotencyKey: randomUUID(), deliver: false };
          // Waits for the final result, so type resolves after the turn. The command's own limit,
          // 200000, is lower than the 300000 of execFile, so it gives up by itself before it would
          // be killed.
          await call('agent', order, '--expect-final', '--timeout', '200000');
        },
        close: async () => {},
      };
      return conversation;
    },
    async damage() {
      // The installer writes no plugins, so this works only after a plugin's path has been added
      // to the configuration.
      const { plugins } = readJSON<{ plugins: { load: { paths: string[] } } }>(configuration)!;
      appendFileSync(join(plugins.load.paths[0]!, 'index.mjs'), 'damaged');
    },
  };
}

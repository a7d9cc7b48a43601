import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { DriverAnswer, DriverCommand } from '../../app/lib/contracts/runtimes/runtime-driver.js';
import { claudeInstallation } from '../support/agents/installations.js';

const program = join(import.meta.dirname, '../../dist/lib/runtime-driver.js');

test('a driver that is killed at any moment of a delivery lets nothing arrive twice', async () => {
  const { claude, home, install } = await claudeInstallation();
  const { root = '', instanceId, profile } = await install();

  /** Nothing when it was killed, or had to be asked again. */
  async function drive(
    command: DriverCommand,
    id: string,
    reference: string,
    timeout?: number,
  ): Promise<DriverAnswer | undefined> {
    const context = { runtime: 'claude-code', instanceId, profile, host: 'cli', conversationRef: id, sessionRef: id };
    const child = spawn(process.execPath, [program, command, join(root, 'manifest.json')], {
      ...{ env: { PATH: process.env.PATH, HOME: home }, stdio: ['pipe', 'pipe', 'ignore'] },
      ...{ timeout, killSignal: 'SIGKILL' },
    });
    child.stdin.on('error', () => {}).end(JSON.stringify({ context, reference, message: reference }));
    const [answer] = await Promise.all([text(child.stdout), once(child, 'exit')]);
    return answer ? (JSON.parse(answer) as DriverAnswer) : undefined;
  }

  async function deliver(moment: number, at: number) {
    const { id, say, close } = await claude.open();
    await say('Hello');
    // Every other terminal is there to take it.
    if (at % 2) await close();
    const reference = moment.toString(16).padStart(64, '0');
    await drive('send', id, reference, moment);
    const answers: (string | undefined)[] = [];
    // As the Bridge does: what left no trace is sent once more.
    while (!['ok', 'error'].includes(answers.at(-1)!) && answers.filter((status) => status === 'unknown').length < 2) {
      answers.push((await drive(answers.at(-1) === 'unknown' ? 'send' : 'observe', id, reference))?.status);
      await pause(100);
    }
    const arrived = claude.transcript(id).filter(({ message }) => message.endsWith(reference));
    expect(arrived, `killed after ${moment} ms: ${answers.join()}`).toHaveLength(answers.at(-1) === 'ok' ? 1 : 0);
  }
  await Promise.all([60, 80, 100, 120, 150, 180, 220, 300].map(deliver));
});

/*
 * Runs the built Bridge as a process of its own and checks how it starts, delivers and ends. Two
 * tests go through the account helper; the last one spawns the program itself, because it needs
 * the extra pipe that ties it to a desktop.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { deliveringAccount } from '../support/bridge/delivering-account.js';
import { hex } from '../support/signals.js';

const bridge = join(import.meta.dirname, '../../bin/bridge');

test('the built program delivers', async () => {
  const account = deliveringAccount();
  const { problems, drain, ended } = account.launch();
  account.receive(account.bind(7), 1);
  await expect.poll(account.history).toMatchObject({ [hex(1)]: { action: 'ack' } });
  await drain();
  expect(await ended).toEqual({ code: 0, signal: null });
  expect(problems).toEqual([]);
});

test('asked to finish at any moment of its start, it ends at once and well', async () => {
  // Forty programs start together and are asked to finish 0, 5, 10 and so on up to 195 ms later,
  // which spreads the requests over the whole start.
  const ends = Array.from({ length: 40 }, async (_, index) => {
    const { drain, ended } = deliveringAccount().launch();
    await new Promise((done) => setTimeout(done, index * 5));
    await drain();
    return ended;
  });
  // Before there is a program, the signal itself is the end.
  const orderly = [0, 'SIGUSR1'];
  expect((await Promise.all(ends)).filter(({ code, signal }) => !orderly.includes(code ?? signal!))).toEqual([]);
});

test('without its desktop it leaves, and its successor needs no help', async () => {
  const { file } = deliveringAccount();
  const start = () =>
    spawn(bridge, ['-config', file, 'run', '--desktop-control'], { stdio: ['ignore', 'pipe', 'pipe', 'pipe'] });
  const first = start();
  await once(first.stdout!, 'data');
  const second = start();
  // Closing our end is all the first gets to know of the desktop's end. The second is already
  // running by then, and must start work without being launched again.
  first.stdio[3]!.destroy();
  expect(await once(first, 'exit')).toEqual([0, null]);
  await once(second.stdout!, 'data');
  second.kill('SIGTERM');
  expect(await once(second, 'exit')).toEqual([0, null]);
});

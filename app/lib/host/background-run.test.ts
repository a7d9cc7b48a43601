/*
 * Starts real shell processes in temporary folders to check how a run recovers from an empty `pid`
 * file and how much of its output is read.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { hasEnded, hasStarted, lookAtRun, startRun } from './background-run.js';

/**
 * Spares the test the 10 ms between looks, which add up to five seconds over 500 of them.
 */
const atOnce = () => wait(0);

test('a run that a full disk kept from beginning can be begun anew', async () => {
  const folder = join(temporaryFolder(), 'run');
  mkdirSync(folder);
  writeFileSync(join(folder, 'pid'), '');
  expect(await hasStarted(folder, atOnce)).toBe(false);
  expect(await startRun(folder, { command: ['cat'], message: 'Hello', env: process.env }, wait)).toBe(true);
  await expect.poll(() => hasEnded(folder)).toBe(true);
  expect(lookAtRun(folder)).toMatchObject({ code: '0', output: 'Hello' });
});

test('of what an agent printed only the end is read', async () => {
  const folder = join(temporaryFolder(), 'run');
  // The 3,000,000 zero bytes exceed the 1,048,576 that are read from the end. Trimming takes the
  // last line break but no zero bytes.
  const command = ['sh', '-c', 'head -c 3000000 /dev/zero; echo end'];
  await startRun(folder, { command, env: process.env }, wait);
  await expect.poll(() => hasEnded(folder)).toBe(true);
  const { output = '' } = lookAtRun(folder)!;
  expect(output.length).toBeLessThan(1_100_000);
  expect(output.endsWith('end')).toBe(true);
});

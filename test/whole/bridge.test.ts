import { expect, test } from 'vitest';
import { deliveringAccount } from '../support/delivering-account.js';
import { hex } from '../support/signals.js';

test('comments on a pull request reach the conversation that made it, together and once', async () => {
  const account = deliveringAccount();
  const binding = account.bind(7);
  const { lines, problems, drain, ended } = account.launch();
  account.receive(binding, 1, 2);
  await expect
    .poll(account.history, { timeout: 20_000 })
    .toMatchObject({ [hex(1)]: { action: 'ack' }, [hex(2)]: { action: 'ack' } });
  const [run, ...more] = account.runs();
  expect(more).toEqual([]);
  console.log(run!.message, lines, problems);
  await drain();
  expect(await ended).toEqual({ code: 0, signal: null });
});

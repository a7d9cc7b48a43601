import { expect, test, vi } from 'vitest';
import { withoutDescriptors } from '../../../test/support/descriptors.js';
import { createHelper } from './helper.js';

test.runIf(process.platform === 'linux')('a helper that no descriptor was free for gets another chance', async () => {
  const heard = vi.fn();
  const lost = vi.fn();
  const helper = createHelper({
    command: ['/bin/sh', '-c', `echo '{"event":"started"}' >&3; read -r _`],
    environment: process.env,
    now: Date.now,
    heard,
    replaced() {},
    lost,
  });
  withoutDescriptors(helper.start);
  await expect.poll(() => heard.mock.calls).toHaveLength(1);
  expect(lost).not.toHaveBeenCalled();
  helper.stop();
});

test('a helper that dies in the middle of a line is replaced, and the line forgotten', async () => {
  const line = `{"event":"started"}\n{"event":"asked","text":"${'x'.repeat(100)}`;
  const heard = vi.fn();
  const replaced = vi.fn();
  const lost = vi.fn();
  const program = `printf '%s' "$1" >&3; read -r _ || exit; kill -9 $$`;
  const helper = createHelper({
    command: ['/bin/sh', '-c', program, 'helper', line],
    environment: process.env,
    now: Date.now,
    heard,
    replaced,
    lost,
  });
  helper.start();
  await expect.poll(() => heard.mock.calls).toEqual([[{ event: 'started' }]]);
  await expect(helper.ask('window', 'load')).rejects.toThrow('desktop_helper_ended');
  await expect.poll(() => heard.mock.calls.length).toBe(2);
  expect([replaced, lost].map((call) => call.mock.calls.length)).toEqual([1, 0]);
  helper.stop();
});

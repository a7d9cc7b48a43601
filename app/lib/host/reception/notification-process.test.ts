import { join } from 'node:path';
import { expect, test } from 'vitest';
import { executable } from '../../../../test/support/executables.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { createNotificationProcess } from './notification-process.js';

const commands = (script: string) =>
  createNotificationProcess({
    binary: () => executable(join(temporaryFolder(), 'bridge'), script),
    environment: () => ({ PATH: process.env.PATH, MARK: 'agent' }),
    bridgeEnvironment: () => ({ PATH: process.env.PATH, MARK: 'bridge', TAVIRN_FEISHU_SECRET: 'old' }),
    secrets: () => ['account-key'],
  });

test('a command gets its input in the environment, and answers with JSON', async () => {
  const { run } = commands(`printf '{"command":"%s %s %s","input":%s}' "$1" "$2" "$MARK" "$TAVIRN_NOTIFICATION_INPUT"`);
  expect(await run('verify', { target: { id: 'query' } })).toEqual({
    command: 'notifications verify agent',
    input: { target: { id: 'query' } },
  });
});

test.each([
  ['verify', 'echo feishu_app_unknown >&2; exit 1', 'feishu_app_unknown'],
  ['verify', 'echo "Not a code" >&2; exit 1', 'notification_operation_failed'],
  ['verify', 'echo sent', 'notification_operation_failed'],
  ['test', 'kill -9 $$', 'lark_delivery_outcome_unknown'],
] as const)('%s fails after "%s" with %s', async (action, script, code) => {
  await expect(commands(script).run(action, { target: { provider: 'lark' } })).rejects.toThrow(code);
});

test('an abort only closes its input, and its answer still counts', async () => {
  const controller = new AbortController();
  const answer = commands('cat >/dev/null; echo "{}"').run('pump', {}, controller.signal);
  setTimeout(() => controller.abort(), 50);
  expect(await answer).toEqual({});
});

test('the older commands get the candidate, whose secret no failure repeats', async () => {
  const app = { appId: 'cli_1', secret: 'new-secret' };
  const { legacy } = commands('printf \'{"got":"%s"}\' "$* $MARK $TAVIRN_FEISHU_APP_ID $TAVIRN_FEISHU_SECRET"');
  expect(await legacy({ action: 'lookup', mobile: '1' }, app)).toEqual({
    got: 'feishu lookup --mobile 1 bridge cli_1 new-secret',
  });
  const failing = commands('echo "no new-secret, no account-key" >&2; exit 1');
  await expect(failing.legacy({ action: 'configure' }, app)).rejects.toThrow('no [REDACTED], no [REDACTED]');
});

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { createExecutionAdminHost } from './execution-admin.js';

/** The Bridge is this shell script. */
function scene(script: string) {
  const folder = temporaryFolder();
  const binary = join(folder, 'bridge');
  writeFileSync(binary, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const host = createExecutionAdminHost({
    binary: () => binary,
    config: async () => '/bridge.json',
    env: () => ({ ...process.env, TAVIRN_API_KEY: 'hidden-key' }),
    secrets: () => ['hidden-key'],
    log: async () => {},
  });
  return { host, file: join(folder, 'bridge.json') };
}

test('a registration hands over what it is about, and a refusal keeps the secrets', async () => {
  const registration = { repo: 'owner/name', pr: 7, session: 'one', agent: 'main' };
  const wanted = '-config /bridge.json register --repo owner/name --pr 7 --session one --agent main';
  const { host } = scene(`[ "$*" = "${wanted}" ] && exit 0; echo "refused $TAVIRN_API_KEY" >&2; exit 1`);
  await expect(host.register(registration)).resolves.toEqual({ ok: true });
  await expect(host.register({ ...registration, agent: undefined })).rejects.toThrow(/^refused \[REDACTED\]$/);
});

test.each([
  ['no_uncertain_task', 'no_uncertain_task'],
  ['Something went wrong: x', 'resolution_status_unavailable'],
])('a resolution that ends with "%s" fails with %s', async (printed, code) => {
  const { host, file } = scene(`echo " ${printed}" >&2; exit 1`);
  await expect(host.resolve(file, 'task', 'ack')).rejects.toThrow(code);
  await expect(host.checkSession('one', 'main')).rejects.toThrow('current_openclaw_identity_unavailable');
});

test('without a queue there is nothing to settle', async () => {
  const { host, file } = scene('exit 1');
  const fence = { file, queue: file, id: 'a', device: 'b', partition: 'c', assertCurrent() {} };
  await host.fenceDeletion(fence);
  writeFileSync(file, '{}');
  await expect(host.fenceDeletion(fence)).rejects.toThrow();
});

test('a task is found in the journal that knows it, or might know it, unless a newer program wrote that', async () => {
  const { host, file } = scene('');
  const write = (ending: string, journal: object) => writeFileSync(file + ending, JSON.stringify(journal));
  write('.notifications', { version: 1, results: { 'feishu-1': {}, plain: {} } });
  const find = (...tasks: string[]) => Promise.all(tasks.map((task) => host.journal(file, task)));
  await expect(find('feishu-1', 'plain')).resolves.toEqual(['.notifications', null]);
  write('.state', { version: 1, results: { 'feishu-1': {}, plain: null } });
  await expect(find('feishu-1', 'plain', 'constructor')).resolves.toEqual(['.state', '.state', null]);
  write('.state', { version: 2, results: {} });
  await expect(find('feishu-1')).rejects.toThrow('unsupported_data_version');
  writeFileSync(`${file}.state`, '');
  await expect(find('feishu-1')).resolves.toEqual(['.state']);
});

import { request } from 'node:http';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { ArtifactBinding } from '../../app/lib/contracts/artifacts/artifact-bindings.js';
import { historyPartition } from '../../app/lib/domain/account/account-scope.js';
import { artifactDatabaseFile } from '../../app/lib/repositories/artifacts/artifact-store.js';
import { localService } from '../support/account.js';
import { changeStoredProfile, readStoredProfile, startApplication } from '../support/application.js';
import { spoilJSON } from '../support/store/damage.js';
import { receivedTask, sha256, writeCommit, writeEvidence } from '../support/store/journal.js';

const integration = { installed: true, version: 2, installationId: 'one' };
const url = 'https://github.com/tavirn/plans/pull/7';

/** A signed-in application with a Bridge that knows every conversation, and what an agent in OpenClaw may ask it. */
async function begin() {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  await first.quit();
  await changeStoredProfile(first, { integration, agent: '/bin/openclaw' });
  const { baseURL, spaceId } = await readStoredProfile(first);
  async function start() {
    const application = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
    const programs = join(application.shell.app.applicationFolder, 'bin');
    mkdirSync(programs);
    writeFileSync(join(programs, 'bridge'), '#!/bin/sh\n', { mode: 0o755 });
    await application.status();
    return application;
  }
  const application = await start();

  const envelope = { expectedService: baseURL, expectedSpace: spaceId, installationId: 'one', contract_version: 2 };
  const ask = (path: string, input: object) =>
    new Promise<Record<string, any>>((done, failed) => {
      const socketPath = join(first.dataFolder, 'agent.sock');
      const call = request({ socketPath, path, method: 'POST', agent: false }, (answer) => {
        let text = '';
        answer.on('data', (chunk) => (text += String(chunk)));
        answer.on('end', () => done(JSON.parse(text) as Record<string, any>));
      });
      call.on('error', failed);
      call.end(JSON.stringify({ ...envelope, session: 'session', agent: 'main', ...input }));
    });
  const [account] = readdirSync(join(first.dataFolder, 'spaces'));
  const statePath = join(first.dataFolder, 'spaces', account!, 'bridge.json.state');
  return { service, application, start, ask, statePath };
}

test("an agent's reply counts once the service has seen it", async () => {
  const { service, application, ask, statePath } = await begin();
  const { object } = await ask('/origin', { action: 'bind', url });
  const batch_id = sha256('batch');
  const { deviceId: device_id } = await readStoredProfile(application);
  const conversation = { session_id: 'session', agent_id: 'main' };
  writeEvidence(statePath, 'manifests', batch_id, { version: 1, batch_id, device_id, ...conversation, object });

  const reply = (action: string, input = {}) => ask('/reply', { action, batch_id, operation_key: 'answer', ...input });
  const { operation_id, can_send } = await reply('prepare', { kind: 'issue_comment' });
  expect(can_send).toBe(true);
  expect(await reply('confirm', { operation_id, native_id: '12' })).toEqual({ error: 'reply_receipt_not_found' });
  const { native_id } = service.control.reply({ url, text: 'Done' });
  expect(await reply('confirm', { operation_id, native_id })).toMatchObject({ status: 'confirmed' });
  expect(await reply('complete')).toMatchObject({ status: 'complete' });
  const receipt = JSON.parse(readFileSync(`${statePath}.reply-receipts/${batch_id}.json`, 'utf8'));
  expect(receipt).toMatchObject({ complete: true, operations: { answer: { native_id } } });
});

test('a deleted relationship ends at the service too, and never comes back', async () => {
  const { service, application, ask } = await begin();
  const { binding_id: id } = await ask('/origin', { action: 'bind', url });
  const { authorizationRevision: authorization_revision } = await application.status();
  const answer = await application.tavirn.relationships({
    action: 'delete',
    id,
    confirm: true,
    authorization_revision,
  });
  expect(answer).toEqual({ deleted: true, id });
  await expect.poll(() => service.control.bindings()).toMatchObject([{ id, status: 'disabled' }]);
  const { error } = await ask('/origin', { action: 'bind', url });
  expect(error).toMatch(/^relationship_deleted: .* unlinked for good/);
});

test('the readable ones of damaged bindings go on, and agents can make the others anew', async () => {
  const { service, application, start, ask, statePath } = await begin();
  const lost = await ask('/origin', { action: 'bind', url });
  const kept = await ask('/origin', { action: 'bind', url: 'https://github.com/tavirn/plans/pull/8' });
  const list = () => application.tavirn.relationships({ action: 'list', compact: true });
  await expect.poll(list).toMatchObject({ items: [{ relationship_count: 2 }] });
  await application.quit();
  spoilJSON(artifactDatabaseFile(statePath), `"id":"${lost.binding_id}"`);

  const { status, tavirn } = await start();
  const storageRecovery = { error: 'artifact_storage_corrupt', damagedHistory: dirname(statePath) };
  expect(await status()).toMatchObject({ connected: false, storageRecovery });
  await tavirn.recoverStorage({ beginAnew: true });
  // Whatever has ended here is told to the service together.
  const { authorizationRevision: authorization_revision } = await status();
  await tavirn.relationships({ action: 'delete', id: kept.binding_id, confirm: true, authorization_revision });
  const ended = [lost, kept].map(({ binding_id: id }) => ({ id, status: 'disabled' }));
  await expect.poll(() => service.control.bindings()).toMatchObject(ended);
  expect(await ask('/origin', { action: 'bind', url })).toMatchObject({ status: 'verified' });
});

test('feedback with its reply is shown where the conversation is, and its event leads there', async () => {
  const { application, ask, statePath } = await begin();
  const { tavirn } = application;
  const { object, binding_id } = await ask('/origin', { action: 'bind', url });
  const [batch_id, id] = [sha256('batch'), 'a'.repeat(32)];
  const { deviceId: device_id } = await readStoredProfile(application);
  const conversation = { session_id: 'session', agent_id: 'main' };
  writeEvidence(statePath, 'manifests', batch_id, { version: 1, batch_id, device_id, ...conversation, object });
  const answer = { id, kind: 'issue_comment', parent_id: '', status: 'confirmed', created_at: 1000, native_id: '12' };
  writeEvidence(statePath, 'receipts', batch_id, { version: 1, batch_id, complete: true, operations: { answer } });
  const binding = { ...conversation, object, origin: { id: binding_id } } as ArtifactBinding;
  const { baseURL, spaceId } = await readStoredProfile(application);
  const partition = historyPartition({ baseURL, spaceId, deviceId: device_id });
  writeCommit(statePath, 1, receivedTask(id, { binding, batch_id }), {}, undefined, partition);

  const link = async () => {
    const { items } = await tavirn.api('/api/v1/events');
    const asked = { action: 'event-link', event_id: items[0]?.id ?? 'none' } as const;
    return (await tavirn.relationships(asked)).link;
  };
  await expect.poll(link).not.toBeNull();
  const place = (await link())!;
  const timeline = await tavirn.relationships({ action: 'detail', ...place, timeline_view: 'activity', compact: true });
  expect(timeline).toMatchObject({
    entries: [{ id: place.entry_id, verified_replies: [{ native_id: '12' }] }, { kind: 'association' }],
  });
  const list = await tavirn.relationships({ action: 'list', compact: true });
  expect(list).toMatchObject({ items: [{ id: place.conversation_id, relationship_count: 1 }], capture_error: '' });
});

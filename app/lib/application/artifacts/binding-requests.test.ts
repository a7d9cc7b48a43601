/*
 * Tries binding, disabling and syncing against a local instance of the service, with a store in a
 * fresh temporary folder for each test. The helpers read service, desktop and statePath at the
 * moment of the call, so a test can replace the desktop or its send halfway. What the service has
 * seen and what the store holds are looked at separately, since a lost answer lets the two differ
 * until a sync. The last test plays a long run with faults and expects both sides to agree after
 * it.
 */
import { readFileSync } from 'node:fs';
import { beforeEach, describe, expect, test } from 'vitest';
import type { LocalService } from '../../../../service/server.js';
import { localService } from '../../../../test/support/account.js';
import { knownDevice } from '../../../../test/support/device.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { codeOf } from '../../contracts/failure.js';
import { artifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import * as store from '../../repositories/artifacts/artifact-store.js';
import { bindArtifact, disableArtifact, type BindInput, type ResolvedArtifact } from './binding-requests.js';
import { syncArtifactBindings, syncArtifactDeletions } from './binding-sync.js';

let service: LocalService;
let desktop: Awaited<ReturnType<typeof knownDevice>>;
let statePath: string;
/**
 * A function, so that each use gets the present desktop. A plain object would keep the device and
 * send from before a test replaced them.
 */
const context = () => ({
  statePath,
  device: desktop.identity.device,
  send: desktop.send,
  // Rejects, so code that asks for a new proof here, where the bindings bring their own, fails and
  // does not go on with another one.
  prove: () => Promise.reject(new Error('It has a proof.')),
  assertCurrent: () => {},
});

beforeEach(async () => {
  service = await localService();
  desktop = await knownDevice(service);
  statePath = `${temporaryFolder()}/bridge.json.state`;
});

const url = (number: number) => `https://github.com/tavirn/plans/pull/${number}`;
const sender = (sender_id: string) => ({ version: 1, channel: 'chat', sender_id });

async function resolve(address: string): Promise<ResolvedArtifact> {
  return desktop.send('/api/v1/artifact-bindings/resolve', { url: address }) as Promise<ResolvedArtifact>;
}

/**
 * Completes a request for pull request 1, of which a test changes single fields or the resolver.
 * Identity and capabilities are those of the present desktop.
 */
function bind(input: Partial<BindInput> = {}, resolver = resolve) {
  const { identity, caps } = desktop;
  const profile = { spaceId: caps.spaceId };
  const full = { url: url(1), session: 'session', agent: 'main', ...input };
  return bindArtifact({ ...context(), input: full, profile, identity, caps, resolve: resolver });
}

const disable = (binding_id: string) =>
  disableArtifact({ ...context(), input: { binding_id, session: 'session', agent: 'main' } });
/**
 * The exclamation mark is for the type alone: a deleted binding gives null here, and some tests
 * look for just that.
 */
const stored = (id: string) => store.readArtifactBindingByID(statePath, id)!;
/**
 * Leaves out the resolving of addresses and whatever else the service was asked, so the counts
 * below are of these three calls.
 */
const calls = () => service.control.seen().filter(({ call }) => /bindings\/(bind|disable|status)$/.test(call));
const broken = { status: 502, body: '' };

describe('binding', () => {
  test('again from the same conversation repeats the first request, and keeps who asked for it', async () => {
    const first = await bind({ original_sender: sender('ana') });
    const { created_at, proof } = stored(first.binding_id).origin;
    const second = await bind({ original_sender: sender('ben') });
    expect(second).toEqual(first);
    expect(first).toMatchObject({ contract_version: 2, status: 'verified', url: url(1) });
    expect(stored(first.binding_id)).toMatchObject({
      original_sender: sender('ana'),
      origin: { created_at, proof, status: 'verified' },
    });
    // Equal in path and data, proof included, although the second came from another sender: what
    // is sent is built from the stored record.
    const [one, two] = calls();
    expect(two).toEqual(one);
  });

  test("keeps the time of the first request, by the clock of the user's own GitLab", async () => {
    const own = 'http://git.lan';
    const object = { ...artifactIdentity('gitlab', 'merge_request', '5_3', own), title: '', url: `${own}/a/b` };
    const at = async (bound_at: number) => {
      const { binding_id } = await bind({}, async () => ({ object, tenant_key: '7', bound_at }));
      return stored(binding_id).bound_at;
    };
    // The second bind brings the time 2000, but finds the record with 1000 and leaves it so.
    expect([await at(1000), await at(2000)]).toEqual([1000, 1000]);
  });

  test('is refused to another conversation before the service hears of it', async () => {
    await bind();
    // Session, agent and runtime each make it another conversation by themselves, while the other
    // fields stay the same.
    for (const other of [
      { session: 'another' },
      { agent: 'another' },
      { work_context: { runtime: 'codex' } as const },
    ]) {
      await expect(bind(other)).rejects.toThrow('artifact_binding_conflict');
    }
    // Here the conversation is the same, but the address now resolves to another tenant, which has
    // a code of its own.
    const moved = async (address: string) => ({ ...(await resolve(address)), tenant_key: 'another' });
    await expect(bind({}, moved)).rejects.toThrow('artifact_tenant_mismatch');
    // The one call is that of the first bind. The refusals rest on the stored record.
    expect(calls()).toHaveLength(1);
  });

  test('goes on in later sessions of a Hermes conversation', async () => {
    // For Hermes the conversationRef tells conversations apart. A new sessionRef is accepted, yet
    // the record keeps the first one.
    const at = (sessionRef: string, conversationRef = 'talk') =>
      bind({ work_context: { runtime: 'hermes', conversationRef, sessionRef } });
    const { binding_id } = await at('first');
    await at('second');
    expect(stored(binding_id).work_context).toMatchObject({ sessionRef: 'first' });
    await expect(at('second', 'another')).rejects.toThrow('artifact_binding_conflict');
  });

  test('with a lost answer stays open until the next sync', async () => {
    service.control.fail({ path: '/api/v1/artifact-bindings/bind', fault: { drop: true } });
    await expect(bind()).rejects.toThrow();
    // The bind has thrown, but its record is in the store, which is how a later sync can find it.
    const [binding] = store.listArtifactBindings(statePath, desktop.identity.device, { pendingOnly: true });
    expect(binding!.origin.status).toBe('pending');
    await syncArtifactBindings({ ...context(), pendingOnly: true });
    expect(stored(binding!.origin.id).origin.status).toBe('verified');
    // Equal in path too: for a pending record the sync repeats the bind itself and does not ask
    // for the status.
    const [one, two] = calls();
    expect(two).toEqual(one);
  });

  test('succeeds although a sync asks the same meanwhile', async () => {
    const { send } = desktop;
    desktop.send = async (endpoint, data) => {
      const answer = await send(endpoint, data);
      // Runs after the service has answered and before bind gets to see it, so the sync is first
      // to write the verified state. It needs the original send, since the replaced one would
      // start yet another sync from inside. When bind then stores the same state, settle accepts
      // that somebody else has already written it.
      if (endpoint.endsWith('/bind')) await syncArtifactBindings({ ...context(), send });
      return answer;
    };
    const { binding_id, status } = await bind();
    expect([status, stored(binding_id).origin.status]).toEqual(['verified', 'verified']);
  });

  test('shows an answer about something else as a problem', async () => {
    const { send } = desktop;
    desktop.send = async (endpoint, data) => {
      const answer = await send(endpoint, data);
      // Only the device is changed. callFor expects the record's own device in the receipt, along
      // with the binding's id and the object's key.
      return endpoint.endsWith('/bind') ? { ...answer, device_id: 'another' } : answer;
    };
    const mismatch = 'artifact_binding_response_mismatch';
    await expect(bind()).rejects.toThrow(mismatch);
    const [binding] = store.listArtifactBindings(statePath, desktop.identity.device);
    // A mismatch is one of the failures that no retry mends, so retainFailure keeps its code in
    // the record, where a lost answer would leave it pending.
    expect(binding!.origin).toMatchObject({ status: 'needs_attention', error: mismatch });
    desktop.send = send;
    // With a fitting answer the same record is settled, which also removes the stored error.
    await bind();
    expect(stored(binding!.origin.id).origin).not.toHaveProperty('error');
  });

  test('from a computer with a new identity replaces the old binding of the same conversation', async () => {
    const old = await bind({ original_sender: sender('ana') });
    // From here on the service no longer takes the old device, and the next line brings another
    // one. The store stays the same and still holds the old binding.
    service.control.revokeRoutes();
    desktop = await knownDevice(service);
    // The old binding goes on guarding its conversation, even though its device is gone.
    await expect(bind({ session: 'another' })).rejects.toThrow('artifact_binding_conflict');
    service.control.fail({ path: '/api/v1/artifact-bindings/bind', fault: broken });
    // Fails halfway through the replacement. What it leaves behind must let the next try finish,
    // without losing the sender or ending with two active bindings.
    await expect(bind()).rejects.toThrow();
    const fresh = await bind();
    expect(fresh.binding_id).not.toBe(old.binding_id);
    // Here the old record is gone altogether, while the service keeps it as disabled.
    expect(stored(old.binding_id)).toBeNull();
    expect(stored(fresh.binding_id).original_sender).toEqual(sender('ana'));
    expect(service.control.bindings().map(({ id, status }) => [id, status])).toEqual([
      [old.binding_id, 'disabled'],
      [fresh.binding_id, 'active'],
    ]);
  });
});

describe('disabling', () => {
  test('is final, and needs no second request', async () => {
    const { binding_id } = await bind();
    const result = { contract_version: 2, binding_id, status: 'disabled', url: url(1) };
    expect(await disable(binding_id)).toEqual(result);
    expect(await disable(binding_id)).toEqual(result);
    // One bind and one disable: the second disable is answered from the store.
    expect(calls()).toHaveLength(2);
    await expect(bind()).rejects.toThrow('artifact_binding_disabled');
  });

  test('that the service did for itself is noticed by the full sync', async () => {
    const { binding_id: id } = await bind();
    service.control.disableBinding({ id });
    // A verified binding is not an open one, so this sync passes over it. The full sync asks about
    // it and learns of the end.
    await syncArtifactBindings({ ...context(), pendingOnly: true });
    expect(stored(id).origin.status).toBe('verified');
    await syncArtifactBindings(context());
    expect(stored(id).origin.status).toBe('disabled');
  });
});

describe('a sync', () => {
  test('goes on after a failure, and leaves alone what was written meanwhile', async () => {
    const ids: string[] = [];
    for (const number of [1, 2, 3, 4]) ids.push((await bind({ url: url(number) })).binding_id);
    // The places below go by the order in which the store lists the bindings, which need not be
    // the order in which they were made.
    const order = store.listArtifactBindings(statePath, desktop.identity.device).map(({ origin }) => origin.id);
    const errors: string[] = [];
    await syncArtifactBindings({
      ...context(),
      async send(endpoint, data) {
        const place = order.indexOf((data as { binding_id: string }).binding_id);
        // The first three meet with something between being listed and being answered: one is
        // marked for deletion, one is disabled, and one fails for good. The fourth shows that the
        // sync still goes on.
        if (place === 0) store.beginArtifactDeletion(statePath, desktop.identity.device, order[0]!);
        if (place === 1) await disable(order[1]!);
        if (place === 2) throw new Error('artifact_binding_missing');
        return desktop.send(endpoint, data);
      },
      onError: (error) => errors.push(codeOf(error)),
    });
    // The first has left the bindings for the deletions, and the late answer about it must not
    // bring it back.
    expect(order.map((id) => stored(id)?.origin.status)).toEqual([
      undefined,
      'disabled',
      'needs_attention',
      'verified',
    ]);
    // Being deleted or disabled meanwhile is no error, so the third alone is reported.
    expect(errors).toEqual(['artifact_binding_missing']);
  });

  test('writes nothing where all is as it was', async () => {
    for (const number of [1, 2]) await bind({ url: url(number) });
    const [first] = store.listArtifactBindings(statePath, desktop.identity.device);
    const sync = () =>
      syncArtifactBindings({
        ...context(),
        async send(endpoint, data) {
          // This binding fails for good in both syncs, so the test covers a repeated failure as
          // well as an unchanged success.
          if ((data as { binding_id: string }).binding_id === first!.origin.id)
            throw new Error('artifact_binding_missing');
          return desktop.send(endpoint, data);
        },
      });
    // Stores the failure. The second sync meets the same code again, and retainFailure returns
    // before it saves.
    await sync();
    const file = () => readFileSync(store.artifactDatabaseFile(statePath));
    const before = file();
    await sync();
    // Compares the bytes of the database file, because the records would look the same after a
    // needless save.
    expect(file().equals(before)).toBe(true);
  });

  test('waits for no single answer', async () => {
    for (const number of [1, 2, 3]) await bind({ url: url(number) });
    const first = service.control.hold({ path: '/api/v1/artifact-bindings/status' });
    const synced = syncArtifactBindings(context());
    // One answer is held back, yet all three requests arrive. A sync that waited for each answer
    // in turn would stay at the first, and this would time out.
    await expect.poll(() => calls().filter(({ call }) => call.endsWith('/status'))).toHaveLength(3);
    first.release();
    await synced;
  });

  test('ends with the account', async () => {
    for (const number of [1, 2]) await bind({ url: url(number) });
    let current = true;
    const assertCurrent = () => {
      if (!current) throw new Error('selected_service_or_space_changed');
    };
    const send = async (endpoint: string, data: unknown) => {
      // The account changes the moment the first status request goes out, before its answer is
      // there.
      current = false;
      return desktop.send(endpoint, data);
    };
    await expect(syncArtifactBindings({ ...context(), send, assertCurrent })).rejects.toThrow('selected_service');
    // Two binds and one status: the request about the second binding is not sent any more,
    // although requests may overlap.
    expect(calls()).toHaveLength(3);
  });

  test('tells the service of a deletion until it has confirmed, if need be under a new identity', async () => {
    const { binding_id } = await bind();
    const { device } = desktop.identity;
    store.beginArtifactDeletion(statePath, device, binding_id);
    // Looks under the device that began the deletion, so the job is found even after the desktop
    // has a new identity.
    const job = () => store.listArtifactDeletions(statePath, device)[0];
    service.control.fail({ path: '/api/v1/artifact-bindings/disable', fault: broken });
    // Does not throw when the service fails. The error is kept in the job, which stays open for
    // the next sync.
    await syncArtifactDeletions(context());
    expect(job()).toMatchObject({ remote_complete: 0, error: 'relationship_cleanup_pending' });
    const early = async (endpoint: string, data: unknown) => ({
      ...(await desktop.send(endpoint, data)),
      status: 'active',
    });
    await syncArtifactDeletions({ ...context(), send: early });
    // An answer that still says active is no confirmation, so the job remains to be done.
    expect(job()).toMatchObject({ remote_complete: 0, error: 'artifact_binding_response_mismatch' });
    service.control.revokeRoutes();
    desktop = await knownDevice(service);
    // The context now has the new device, while the job is still listed under the old one. Once
    // confirmed, the stored request is cleared.
    await syncArtifactDeletions(context());
    expect(job()).toMatchObject({ remote_complete: 1, error: '', request: null });
    expect(service.control.bindings()[0]!.status).toBe('disabled');
  });
});

test('both sides agree in the end, whatever got lost on the way', async () => {
  let seed = 7;
  // The fixed seed makes every run draw the same numbers, so a failure can be repeated. The first
  // draw is 7 × 48271 = 337897, and below 4 that gives 1, which is no fault. The products stay far
  // below 2^53 and are therefore exact.
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
  const proofs = new Map<string, Set<string>>();
  const { device } = desktop.identity;
  for (let step = 0; step < 100; step++) {
    const faults = [undefined, undefined, { drop: true as const }, broken];
    const fault = faults[random(faults.length)];
    const path = `/api/v1/artifact-bindings/${['bind', 'disable', 'status'][random(3)]}`;
    if (fault) service.control.fail({ path, fault });
    const known = store.listManagedArtifactBindings(statePath, device);
    // Without any bindings the bound is 1, so the index is 0 and id is undefined.
    const id = known[random(known.length || 1)]?.origin.id;
    // Of the values, 0 to 5 bind, 6 disables, 7 to 9 sync what is pending, 10 syncs everything and
    // 11 syncs the deletions. A 6 without an id becomes a sync of what is pending.
    const action = random(12);
    const done =
      action < 6
        ? bind({ url: url(random(25)) })
        : action < 7 && id
          ? disable(id)
          : action < 11
            ? syncArtifactBindings({ ...context(), pendingOnly: action < 10 })
            : syncArtifactDeletions(context());
    // Failures are expected here. What they leave behind is judged after the run.
    await done.catch(() => {});
    // Begun after this step's sync of the deletions, so the job waits for a later one, at the
    // latest for the one after the loop.
    if (action === 11 && id) store.beginArtifactDeletion(statePath, device, id);
  }
  service.control.release();
  // One full sync and one of the deletions have to be enough to mend whatever the run has left
  // open.
  await syncArtifactBindings(context());
  await syncArtifactDeletions(context());

  // Over the whole run each object may have been sent with a single pair of id and proof. A second
  // pair would mean that a repeated request was made anew and not taken from the store.
  for (const { data } of calls()) {
    const sent = proofs.get(data.object.externalId) ?? new Set();
    proofs.set(data.object.externalId, sent.add(`${data.binding_id} ${data.proof}`));
  }
  expect([...proofs.values()].filter(({ size }) => size !== 1)).toEqual([]);
  // The service says active where the store says verified. Other states are compared as they are,
  // so a binding still pending or disabling would show as a difference.
  const here = store
    .listManagedArtifactBindings(statePath, device)
    .map(({ origin }) => [origin.id, origin.status === 'verified' ? 'active' : origin.status]);
  // Deleted bindings are missing from the list above, but the service still has them and must call
  // them disabled.
  const gone = [...store.deletedBindingIDs(statePath, device)].map((id) => [id, 'disabled']);
  const there = service.control.bindings().map(({ id, status }) => [id, status]);
  // As text each pair reads "id,status", and as sets the order of the two lists does not matter.
  expect(new Set(there.map(String))).toEqual(new Set([...here, ...gone].map(String)));
  // Makes sure that the run has led to both outcomes, and that nothing at the service is in any
  // other state.
  expect(new Set(there.map(([, status]) => status))).toEqual(new Set(['active', 'disabled']));
});

/*
 * Runs the artifact service against a local instance of the hosted service, with a known device
 * and a real operation coordinator. The callbacks for records, confirmations and changes write
 * into one list, events, so a test can compare what was told and in which order. Service, device
 * and list are made anew before each test. The addresses are those of a GitHub pull request, so
 * the platforms that this computer asks itself have no part in it.
 */
import { beforeEach, expect, test } from 'vitest';
import type { LocalService } from '../../../../service/server.js';
import { localService } from '../../../../test/support/account.js';
import { knownDevice } from '../../../../test/support/device.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { OperationLease } from '../../contracts/operations.js';
import { createOperationCoordinator, desktopOperationPolicy } from '../coordination/operation-coordinator.js';
import type { ArtifactContext } from './artifact-resolution.js';
import { createArtifactService } from './artifact-service.js';

let service: LocalService;
let events: string[];
let artifacts: ReturnType<typeof createArtifactService>;

/**
 * The return type never lets it stand in for resolve, verify and documents alike. A call that
 * strays to a platform ends in this error and not in an empty answer.
 */
function unused(): never {
  throw new Error('no platform of its own');
}

beforeEach(async () => {
  service = await localService();
  const { identity, send } = await knownDevice(service);
  const statePath = `${temporaryFolder()}/bridge.json.state`;
  events = [];
  const note = (event: string) => void events.push(event);
  // The cast covers for the missing platform settings, which covers, answering false at once, does
  // not look at.
  const owner = { spaceId: 'local', deviceId: identity.device } as ArtifactContext['owner'];
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  artifacts = createArtifactService({
    // The coordinator hands out real leases, though the captureContext and request given here make
    // no use of them.
    withCallback: (name, task) => operations.run(name, {}, task),
    captureContext: () => ({ owner, scope: '', epoch: 1, statePath, assertCurrent: () => {}, send }),
    request: (_lease: OperationLease, endpoint, data) => send(endpoint, data),
    route: async () => identity,
    platforms: () => ({ gitlab: { covers: () => false, resolve: unused, verify: unused }, documents: unused }),
    executor: () => ({
      async checkSession(session) {
        if (session === 'unknown') throw new Error('current_openclaw_identity_unavailable');
      },
      async register(registration) {
        note(JSON.stringify(registration));
        return { ok: true };
      },
    }),
    saveVerified: async () => note('verified'),
    // Leaves out the duration, which differs from run to run. The message is that of the first
    // error, without the reason that is added for the agent.
    record: (_context, event, { error }) => note(error ? `${event} ${(error as Error).message}` : event),
    committed: () => note('committed'),
  });
});

const url = 'https://github.com/tavirn/plans/pull/7';
/**
 * The valid part of a request. Tests spread it first and then put their own fields over it.
 */
const from = { session: 'session', agent: 'main', contract_version: 2 };

test('a bind and its end are told to whoever has to know', async () => {
  const { binding_id } = await artifacts.origin({ ...from, action: 'bind', url });
  expect(events).toEqual(['tool_started', 'verified', 'tool_succeeded', 'committed']);
  // An id that is not 32 hex digits is passed over, so the address is resolved and leads to the
  // binding. The next call goes by the real id without any address, and succeeds although the
  // binding has already ended.
  await artifacts.origin({ ...from, action: 'disable', url, binding_id: 'not one' });
  await artifacts.origin({ ...from, action: 'disable', binding_id });
  expect(service.control.bindings()).toMatchObject([{ id: binding_id, status: 'disabled' }]);
  // saveVerified follows a verified bind and no disable, so the one entry is from the first call.
  expect(events.filter((event) => event === 'verified')).toHaveLength(1);
});

test('a failed bind is told too', async () => {
  const unknown = artifacts.origin({ ...from, action: 'bind', url, session: 'unknown' });
  await expect(unknown).rejects.toThrow('current_openclaw_identity_unavailable');
  // The session check throws before anything is bound, yet committed still comes last, because it
  // runs in a finally.
  expect(events).toEqual(['tool_started', 'tool_failed current_openclaw_identity_unavailable', 'committed']);
});

test("an agent reads why an artifact can't be linked or unlinked, everybody else only the code", async () => {
  const ask = (action: 'bind' | 'disable', session: string) => artifacts.origin({ ...from, action, url, session });
  // The steps build on each other: the link of the first session causes both refusals of the
  // second, and its end causes the last one, which holds even for the conversation that had the
  // link.
  await ask('bind', 'first');
  await expect(ask('bind', 'second')).rejects.toThrow(/^artifact_binding_conflict: another conversation/);
  await expect(ask('disable', 'second')).rejects.toThrow(/^artifact_binding_conflict: this conversation has no link/);
  await ask('disable', 'first');
  await expect(ask('bind', 'first')).rejects.toThrow(/^artifact_binding_disabled: .* unlinked for good/);
  const codes = ['artifact_binding_conflict', 'artifact_binding_conflict', 'artifact_binding_disabled'];
  expect(events.filter((event) => event.includes('failed'))).toEqual(codes.map((code) => `tool_failed ${code}`));
});

test('native runtimes confirm themselves, where the service reaches them', async () => {
  // With a work context the second argument confirms the bind in place of saveVerified, so the
  // list shows confirmed and not verified.
  const bind = (runtime: 'codex') =>
    artifacts.origin({ ...from, action: 'bind', url, work_context: { runtime } }, () => void events.push('confirmed'));
  await bind('codex');
  expect(events).toEqual(['tool_started', 'confirmed', 'tool_succeeded', 'committed']);
  // Codex is no longer on offer, so the call that worked a moment ago stops at the check of the
  // runtimes.
  service.control.offer({ runtimes: ['hermes'] });
  await expect(bind('codex')).rejects.toThrow('runtime_service_upgrade_required');
});

// The 32 letters are a well-formed id, but only a disable may do without an address. The session
// of 2049 characters is one over its limit.
test.each([
  [{ action: 'prepare', url }, 'invalid_origin_request'],
  [{ action: 'bind', binding_id: 'a'.repeat(32) }, 'invalid_origin_request'],
  [{ action: 'bind', url: `${url}?${'a'.repeat(2048)}` }, 'invalid_origin_request'],
  [{ action: 'bind', url, session: 'a'.repeat(2049) }, 'invalid_origin_request'],
  [{ action: 'bind', url, contract_version: 1 }, 'openclaw_plugin_update_required'],
])('%o is refused before anything happens', async (input, failure) => {
  await expect(artifacts.origin({ ...from, ...input })).rejects.toThrow(failure);
  // The check comes before the lease is taken, so there is neither a tool_started nor a committed.
  expect(events).toEqual([]);
});

test('an old plugin can only name a pull request and a conversation', async () => {
  const known = { repo: 'tavirn/plans', pr: '7', session: 'session' };
  expect(await artifacts.register({ ...known, headSHA: 'abc' })).toEqual({ ok: true });
  // The text '7' has become a number, headSHA has its new name, and the absent agent is left out.
  // This path records no tool events.
  expect(events).toEqual(['{"repo":"tavirn/plans","pr":7,"session":"session","head_sha":"abc"}']);
  // In turn: a leading dash, a repository without an owner, a number below 1, and a dash in the
  // optional agent, which has a code of its own.
  for (const [change, failure] of [
    [{ session: '--config' }, 'invalid_binding'],
    [{ repo: 'plans' }, 'invalid_binding'],
    [{ pr: 0 }, 'invalid_binding'],
    [{ agent: '-a' }, 'invalid_agent'],
  ] as const) {
    await expect(artifacts.register({ ...known, ...change })).rejects.toThrow(failure);
  }
});

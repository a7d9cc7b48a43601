import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { Failure } from '../../../contracts/failure.js';
import type { OperationLease } from '../../../contracts/operations.js';
import type { Stored } from '../../../data-contracts/index.js';
import { createDeviceIdentity, deviceClaims } from '../../../domain/account/device-proof.js';
import * as store from '../../../repositories/sources/reviews/index.js';
import { createBrowserReviews } from './browser-reviews.js';

const target = { session: 'session', agent: 'main' };
const device = 'd'.repeat(32);
const keys = createDeviceIdentity();

interface Space extends Record<string, unknown> {
  id: string;
  state: string;
}

/** The service's side of rounds, which can lose an answer after it has done what was asked. */
function scriptedService() {
  const rounds = new Map<string, Space>();
  const calls: string[] = [];
  const lost = new Set<string>();
  const refused = new Map<string, Failure>();
  const caps = { browserReviewVersion: 1, originService: 'service', deviceCredential: 'credential' };

  function answer(path: string, data?: any): unknown {
    if (path === '/api/v1/capabilities') return caps;
    const [, , , , , id, action = ''] = path.split('/');
    if (!id) {
      const known = [...rounds.values()].find(({ requestId }) => requestId === data.requestId);
      const round = known ?? { ...data, id: String(rounds.size + 1).padStart(48, '0'), state: 'draft' };
      rounds.set(round.id, round);
      return { id: round.id, title: round.title, startUrl: round.startUrl, pathPrefix: round.pathPrefix };
    }
    const round = rounds.get(id);
    if (!round) throw new Failure('collaboration_not_found', { status: 404 });
    if (action === 'invitations') return { token: String(calls.length).padStart(48, '0') };
    if (action === 'activate' || action === 'reopen') {
      expect(deviceClaims(data.proof, keys.publicKey.x!)).toMatchObject({
        purpose: 'browser-review',
        round: id,
        device,
      });
      round.state = 'active';
    }
    if (action === 'close') round.state = 'closed';
    return round;
  }

  return {
    rounds,
    calls,
    lost,
    refused,
    async send(path: string, data?: unknown): Promise<any> {
      const last = path.split('/').at(-1)!;
      const step = last.length === 48 ? 'read' : last;
      calls.push(step);
      if (refused.has(step)) throw refused.get(step)!;
      const given = structuredClone(answer(path, data));
      if (lost.delete(step)) throw new Failure('service_timeout');
      return given;
    },
  };
}

let service: ReturnType<typeof scriptedService>;
let reviews: ReturnType<typeof createBrowserReviews>;
let context: store.ReviewContext;
let receptionError: string;
let events: string[];
let conversation: Stored<'conversations'> | undefined;

beforeEach(() => {
  service = scriptedService();
  receptionError = '';
  events = [];
  const owner = { baseURL: 'https://service.test', spaceId: 'space', accountId: 'account', deviceId: device };
  context = { owner, statePath: `${temporaryFolder()}/bridge.json.state`, assertCurrent() {} };
  const { send } = service;
  reviews = createBrowserReviews({
    captureAccount: () => context,
    context: () => ({ ...context, owner, scope: 'scope', epoch: 1, revision: 3, send }),
    command: (_name, task) => task(undefined as unknown as OperationLease),
    device: async () => ({ device, privateKey: keys.privateKey }),
    receptionError: () => receptionError,
    preflight: async (_target, calling) => void events.push(calling ? 'asked by the agent' : 'asked by the user'),
    conversations: { find: (_context, id) => (conversation?.id === id ? conversation : null), ensure() {} },
    screenshot: async (address) => `data:${address}`,
    wake: () => void events.push('wake'),
    changed: () => void events.push('changed'),
  });
});

const ask = (wishes: object = { url: 'https://shop.test/' }) =>
  reviews.plugin({ action: 'review', ...target, ...wishes }) as Promise<{ roundId: string; reused?: boolean }>;
const manage = (action: string, input: object = {}) =>
  reviews.manage({ action, authorization_revision: 3, ...input } as Parameters<typeof reviews.manage>[0]);
const stored = () => store.listRounds(context, true).map(({ active }) => active);
const { draft, open, closed, reopening, missing } = store.roundStates;

describe('asked for a review', () => {
  test('opens a round, and gives a new link to the same one later', async () => {
    const url = 'https://shop.test/compare?items=3,5';
    const first = await ask({ url });
    expect(first).toEqual({
      roundId: expect.stringMatching(/^0+1$/),
      inviteUrl: expect.stringMatching('^https://service.test/collaborate/join\\?invite=[0-9a-f]{48}$'),
      resultsUrl: `https://service.test/collaborate/${first.roundId}`,
      url,
    });
    const { id } = store.reviewConversation(context, target);
    expect(service.rounds.get(first.roundId)).toMatchObject({
      title: `${id.slice(0, 8)}-shop.test`,
      startUrl: url,
      sites: [url],
      receiver: { deviceId: device, credentialId: 'credential', runtime: 'openclaw', sessionId: id },
    });
    expect(events).toEqual(['asked by the agent', 'changed', 'wake']);

    receptionError = 'review_receiver_not_ready';
    await manage('configure', { enabled: false });
    expect(await ask({ url: 'https://other.test/' })).toMatchObject({ roundId: first.roundId, url, reused: true });
    expect(await reviews.list()).toMatchObject([{ id: first.roundId, active: open, resultsUrl: expect.any(String) }]);
  });

  test('needs no second try when only the answer to the activation was lost', async () => {
    service.lost.add('activate');
    await ask();
    expect([stored(), service.rounds.size]).toEqual([[open], 1]);
  });

  test.each([
    ['spaces', ['spaces']],
    ['activate', ['activate', 'read']],
    ['invitations', ['invitations']],
  ])('goes on after the answer of "%s" was lost', async (step, lost) => {
    lost.forEach((each) => service.lost.add(each));
    await expect(ask()).rejects.toThrow('service_timeout');
    const { roundId } = await ask();
    expect(stored()).toEqual([open]);
    expect(service.rounds.get(roundId)?.state).toBe('active');
    // Before the first answer nobody here knows of the round.
    expect(service.rounds.size).toBe(step === 'spaces' ? 2 : 1);
  });

  test('takes up a draft for the same review only', async () => {
    service.refused.set('activate', new Failure('receiver_not_verified', { status: 409 }));
    await expect(ask()).rejects.toThrow('receiver_not_verified');
    await expect(ask()).rejects.toThrow('receiver_not_verified');
    expect(service.rounds.size).toBe(1);
    await expect(ask({ url: 'https://blog.test/', path_prefix: '/2026' })).rejects.toThrow('receiver_not_verified');
    expect([...service.rounds.values()][1]).toMatchObject({ startUrl: 'https://blog.test/', pathPrefix: '/2026' });
    expect([...service.rounds.values()][1]).not.toHaveProperty('sites');
    expect(await reviews.list()).toEqual([]);

    await expect(ask({ sites: 'shop.test, blog.test' })).rejects.toThrow('receiver_not_verified');
    expect(service.rounds.size).toBe(3);
    service.refused.clear();
    expect(await ask()).toMatchObject({ roundId: expect.stringMatching(/^0+3$/) });
    expect(stored()).toEqual([open, draft, draft]);
  });

  test('opens another round after the last one was closed, under the same name too', async () => {
    const wishes = { url: 'shop.test', request_id: 'shop' };
    const { roundId: round } = await ask(wishes);
    await manage('close', { round });
    expect((await ask(wishes)).roundId).not.toBe(round);
    expect(stored()).toEqual([open, closed]);
  });

  test('refuses what it can’t do before it asks for anything', async () => {
    await expect(ask({})).rejects.toThrow('review_site_required');
    await expect(ask({ url: 'shop test' })).rejects.toThrow('invalid_review_site');
    receptionError = 'review_notifications_connecting';
    await expect(ask()).rejects.toThrow('review_notifications_connecting');
    await manage('configure', { enabled: false });
    await expect(ask()).rejects.toThrow('collaboration_creation_disabled');
    expect(service.calls).toEqual([]);
  });

  test('doesn’t choose between two open rounds', async () => {
    const { roundId } = await ask();
    const other = { ...store.roundState(context, roundId)!, id: 'b'.repeat(48), requestId: 'other' };
    store.saveRound(context, other);
    service.rounds.set(other.id, { id: other.id, state: 'active' });
    await expect(ask()).rejects.toThrow('multiple_active_collaborations');
    service.rounds.delete(other.id);
    expect(await ask()).toMatchObject({ roundId });
  });
});

test('a review of the user goes to the conversation as its agent proves it', async () => {
  const session = 'native';
  const place = { runtime: 'codex', instanceId: 'instance', profile: '', host: 'cli' } as const;
  const native = {
    session,
    agent: 'instance',
    work_context: { ...place, conversationRef: session, sessionRef: session },
  };
  conversation = store.reviewConversation(context, native) as Stored<'conversations'>;
  const { id } = conversation;
  const wishes = { request_id: 'dialog', title: 'Shop', sites: 'shop.test, blog.test', authorization_revision: 3 };
  const create = (conversation_id: string) =>
    reviews.fromConversation({ action: 'create', conversation_id, ...wishes });
  await expect(create('shop')).rejects.toThrow('invalid_relationship_request');
  await expect(create('a'.repeat(64))).rejects.toThrow('relationship_not_found');
  const { roundId } = await create(id);
  expect(store.roundState(context, roundId)!.target).toEqual({ ...native, reviewRoute: id });
  expect(service.rounds.get(roundId)).toMatchObject({ title: 'Shop', sites: ['shop.test', 'blog.test'] });
  expect(events[0]).toBe('asked by the user');
});

describe('a closed round', () => {
  let round: string;
  beforeEach(async () => {
    round = (await ask()).roundId;
    await manage('close', { round });
    events = [];
  });

  test('opens again', async () => {
    expect(await manage('reopen', { round })).toMatchObject({ state: 'active' });
    expect(stored()).toEqual([open]);
    expect(events).toEqual(['asked by the user', 'changed', 'wake']);
  });

  test('stays closed when the service says so', async () => {
    service.refused.set('reopen', new Failure('collaboration_not_reopenable', { status: 409 }));
    await expect(manage('reopen', { round })).rejects.toThrow('collaboration_not_reopenable');
    expect([stored(), events.at(-1)]).toEqual([[closed], 'wake']);
  });

  test('whose reopening got no answer is settled by the next look', async () => {
    service.lost.add('reopen');
    await expect(manage('reopen', { round })).rejects.toThrow('service_timeout');
    expect(stored()).toEqual([reopening]);
    expect(await manage('overview', { round })).toMatchObject({ state: 'active' });
    expect(stored()).toEqual([open]);
  });
});

test.each(['overview', 'invite'])('"%s" finds out that a round was activated after all', async (action) => {
  service.lost.add('activate').add('read');
  await expect(ask()).rejects.toThrow('service_timeout');
  expect(stored()).toEqual([draft]);
  const [round] = service.rounds.keys();
  await manage(action, { round });
  expect([stored(), events.slice(-2)]).toEqual([[open], ['changed', 'wake']]);
});

test('a round that the service has forgotten leaves only its conversation', async () => {
  const { roundId: round } = await ask();
  service.rounds.clear();
  expect(await manage('overview', { round })).toEqual({ id: round, state: 'missing' });
  expect(stored()).toEqual([missing]);
  expect(await reviews.list()).toEqual([]);
  const conversation = store.reviewConversation(context, target);
  expect(await reviews.list({ includeMissingConversations: true })).toEqual([{ conversation }]);
});

test('a look that crosses a reopening changes nothing', async () => {
  const { roundId: round } = await ask();
  await manage('close', { round });
  store.beginReopen(context, round);
  service.rounds.get(round)!.state = 'closed';
  await manage('overview', { round });
  expect(stored()).toEqual([reopening]);
  service.rounds.get(round)!.state = 'elsewhere';
  await expect(manage('overview', { round })).rejects.toThrow('invalid_service_response');
});

test.each([
  ['overview', { round: 'a'.repeat(48) }],
  ['settings', { authorization_revision: 2 }],
  ['configure', { enabled: 'yes' }],
  ['toString', {}],
])('refuses "%s" with %j', async (action, input) => {
  await expect(manage(action, input)).rejects.toThrow('invalid_review_request');
  expect(service.calls).toEqual([]);
});

test('equal reads of all feedback share one call', async () => {
  const read = { q: 'roses' };
  service.refused.set('events', new Failure('service_timeout'));
  const reads = [manage('events', read), manage('events', read), manage('events')];
  expect((await Promise.allSettled(reads)).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
  expect(service.calls).toEqual(['events', 'events']);
});

import { beforeEach, expect, test } from 'vitest';
import { heldClock } from '../../../../../test/support/clock.js';
import type { GitlabRequest } from '../../../clients/sources/gitlab/gitlab-client.js';
import type { ArtifactBinding } from '../../../contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import { artifactIdentity } from '../../../domain/artifacts/artifact-identity.js';
import type { GitlabReference } from './note-relay.js';
import { createGitlabReceiver } from './receiver.js';

const instance = 'https://git.example/code';
const minute = 60_000;

interface Note {
  id: number;
  created_at: string;
  system?: boolean;
  /** Where it doesn't stand in one of its own. */
  discussion?: string;
  /** The part of the largest answer that it takes. */
  size?: number;
}

let clock: ReturnType<typeof heldClock>;
let profile: ProfileView | null;
let bindings: ArtifactBinding[];
/** Of the merge requests by number, oldest first. */
let notes: Record<string, Note[]>;
/** How far the instance's clock is ahead. */
let lead: number;
/** How far this computer's clock was set back. */
let back: number;
let hidden: number[];
let asked: string[];
let relayed: string[];
let logged: unknown[];
let hints: number;
let disk: { state: any; writes: number };
let failing: (path: string) => Error | Promise<never> | undefined;
let refusing: (reference: GitlabReference) => Error | undefined;

const binding = (number: number): ArtifactBinding => ({
  device_id: 'device',
  session_id: 'session',
  agent_id: 'main',
  tenant_key: '7',
  bound_at: clock.now(),
  object: {
    ...artifactIdentity('gitlab', 'merge_request', `5_${number}`, instance),
    title: '',
    url: `${instance}/ann/garden/-/merge_requests/${number}`,
  },
  origin: { id: String(number).repeat(32), status: 'verified' },
});

function write(number: number, id: number, more: Partial<Note> = {}) {
  (notes[number] ??= []).push({ id, created_at: new Date(clock.now() + lead).toISOString(), ...more });
}

const request: GitlabRequest = async (_credentials, path, { signal, onTime, onMore } = {}) => {
  asked.push(path);
  const failure = failing(path);
  if (failure instanceof Error) throw failure;
  if (failure) await Promise.race([failure, new Promise((_, fail) => signal?.addEventListener('abort', fail))]);
  onTime?.(clock.now() + lead);
  const web_url = `${instance}/ann/garden`;
  const [, number = '', list, one] = /merge_requests\/(\d+)(?:\/(\w+))?(?:\/(\d+))?/.exec(path) ?? [];
  if (!number) return { id: 5, web_url };
  if (!list) return { project_id: 5, iid: Number(number), web_url: `${web_url}/-/merge_requests/${number}` };
  const all = notes[number] ?? [];
  if (one) {
    if (all.some(({ id }) => id === Number(one))) return {};
    throw new Failure('gitlab_object_unavailable');
  }
  const discussionOf = ({ id, discussion = `d${id}` }: Note) => discussion;
  const entries =
    list === 'notes'
      ? [...all].reverse().map((note) => [note])
      : [...new Set(all.map(discussionOf))].map((id) => all.filter((note) => discussionOf(note) === id));
  const [, length, page] = /per_page=(\d+)&page=(\d+)/.exec(path)!.map(Number) as [number, number, number];
  const answer = entries.slice((page - 1) * length, page * length);
  onMore?.(page * length < entries.length);
  if (answer.flat().reduce((sum, { size = 0 }) => sum + size, 0) > 1) throw new Failure('gitlab_response_too_large');
  if (list === 'notes') return answer.flat();
  const shown = answer.filter(([note]) => !hidden.includes(note!.id));
  return shown.map((notes) => ({ id: discussionOf(notes[0]!), notes }));
};

const create = () =>
  createGitlabReceiver({
    getProfile: () => profile,
    load: async () => structuredClone(disk.state),
    async save(_owner, state) {
      disk = { state: structuredClone(state), writes: disk.writes + 1 };
    },
    async send(_owner, _path, reference) {
      const refusal = refusing(reference);
      if (refusal) throw refusal;
      relayed.push(reference.note_id);
    },
    bindings: () => bindings,
    request,
    changed: () => void hints++,
    log: async (...line) => void logged.push(line),
    timers: clock.timers,
    now: () => clock.now() - back,
    steady: clock.now,
  });
let receiver: ReturnType<typeof create>;

beforeEach(() => {
  clock = heldClock();
  const own = { instance, token: 'glpat-ann', enabled: true, account_id: '7' };
  profile = { baseURL: 'https://tavirn.example', key: 'key', deviceId: 'device', gitlab: { own } } as never;
  bindings = [binding(1)];
  [notes, hidden, asked, relayed, logged] = [{}, [], [], [], []];
  disk = { state: null, writes: 0 };
  lead = back = hints = 0;
  failing = refusing = () => undefined;
  receiver = create();
});

test('each new note is relayed once, and a quiet minute writes nothing', async () => {
  write(1, 11);
  write(1, 12, { system: true });
  receiver.start();
  await clock.advance(0);
  await clock.advance(minute);
  expect(relayed).toEqual(['11']);
  const { writes } = disk;
  asked = [];
  await clock.advance(minute);
  expect(disk.writes).toBe(writes);
  expect(asked).toHaveLength(3);

  write(1, 13);
  await clock.advance(minute);
  await receiver.stop();
  receiver = create();
  receiver.start();
  await clock.advance(minute);
  expect(relayed).toEqual(['11', '13']);
});

test('trouble with one merge request makes its pauses longer, until it ends', async () => {
  bindings.push(binding(2));
  failing = (path) => (path.includes('merge_requests/1') ? new Failure('gitlab_permission_denied') : undefined);
  receiver.start();
  const tries: number[] = [];
  for (let count = 0; count < 65; count++) {
    asked = [];
    await clock.advance(count && minute);
    if (count === 20) back = 60 * minute;
    if (asked.some((path) => path.includes('merge_requests/1'))) tries.push(count);
  }
  expect(tries).toEqual([0, 1, 3, 7, 15, 30, 45, 60]);
  expect(hints).toBe(1);
  expect(await receiver.publicState(profile!)).toMatchObject({
    error: 'gitlab_permission_denied',
    tracked: [{ error: 'gitlab_permission_denied' }, { error: undefined, last_poll: clock.now() / 1000 - 3600 }],
  });
  write(1, 11);
  failing = () => undefined;
  await clock.advance(15 * minute);
  expect([relayed, (await receiver.publicState(profile!)).error]).toEqual([['11'], '']);
  expect(hints).toBe(2);
});

test('a note that the service refuses for good lets the others pass, and is dropped after half an hour of tries', async () => {
  refusing = ({ note_id }) => (note_id === '11' ? new Failure('invalid', { status: 422 }) : undefined);
  write(1, 11);
  receiver.start();
  await clock.advance(0);
  write(1, 12);
  await clock.advance(20 * minute);
  await receiver.stop();
  // Overnight.
  await clock.advance(600 * minute);
  receiver.start();
  await clock.advance(8 * minute);
  expect([relayed, logged]).toEqual([['12'], []]);
  await clock.advance(minute);
  expect(logged).toHaveLength(1);
  expect(disk.state.cursors[bindings[0]!.origin.id].refused).toEqual({});
});

test('long logs hold back no comment, and a quiet minute beside them asks for little', async () => {
  const thread = ['121', '122', '123'];
  for (let id = 1; id <= 124; id++) {
    await clock.advance(2000);
    if (thread.includes(String(id))) write(1, id, { size: 0.4, discussion: 'thread' });
    else write(1, id, { size: id % 9 ? 0 : 0.4 });
  }
  refusing = ({ note_id }) => {
    // Somebody deletes the first one meanwhile, and all others move up.
    if (note_id === '50') notes[1]!.shift();
    return undefined;
  };
  receiver.start();
  await clock.advance(0);
  const others = notes[1]!.map(({ id }) => String(id)).filter((id) => !thread.includes(id));
  expect(relayed.sort((one, other) => Number(one) - Number(other))).toEqual(others);
  // Nobody can tell in which discussion they stand.
  expect(logged).toHaveLength(thread.length);

  await clock.advance(minute);
  asked = [];
  await clock.advance(minute);
  // The newest note and the one before, and no answer that is too long.
  expect(asked).toHaveLength(4);
  expect(logged).toHaveLength(thread.length);

  // Once short ones follow, they don't come one by one for ever.
  for (let id = 201; id <= 400; id++) write(1, id);
  asked = [];
  await clock.advance(minute);
  expect(relayed).toHaveLength(others.length + 200);
  expect(asked.length).toBeLessThan(120);
});

test('no comment is lost when another is deleted between two parts of a page', async () => {
  write(1, 1, { size: 0.6 });
  write(1, 2, { size: 0.6 });
  receiver.start();
  await clock.advance(0);
  for (let id = 11; id <= 25; id++) {
    await clock.advance(2000);
    write(1, id);
  }
  failing = (path) => {
    if (path.includes('/notes') && path.endsWith('&page=2')) notes[1] = notes[1]!.filter(({ id }) => id !== 25);
    return undefined;
  };
  await clock.advance(minute);
  expect(relayed).toHaveLength(2 + 14);
});

test('while the service is away, nothing counts as relayed', async () => {
  refusing = () => new Failure('server_http_502', { status: 502 });
  write(1, 11);
  receiver.start();
  await clock.advance(0);
  expect((await receiver.publicState(profile!)).error).toBe('gitlab_poll_failed');
  refusing = () => undefined;
  await clock.advance(minute);
  expect(relayed).toEqual(['11']);
});

test.each([
  ["the instance's clock is slow", -3 * minute, 0],
  ["the instance's clock is fast", 3 * minute, 0],
  ["this computer's clock was set since the link", 0, 60 * minute],
])('no note is lost where %s', async (_, off, set) => {
  [lead, back] = [off, set];
  bindings[0]!.bound_at = clock.now() + lead;
  notes[1] = [{ id: 10, created_at: new Date(clock.now() + lead - 5000).toISOString() }];
  write(1, 11);
  await clock.advance(2000);
  receiver.start();
  await clock.advance(0);
  expect(relayed).toEqual(['11']);
});

test("a link with the time of this computer's clock, which was fast, misses no note after the first look", async () => {
  bindings[0]!.bound_at! += 60 * minute;
  failing = (path) => (path.includes('/notes') ? new Failure('gitlab_network_unavailable') : undefined);
  receiver.start();
  await clock.advance(0);
  failing = () => undefined;
  write(1, 11);
  await clock.advance(minute);
  expect(relayed).toEqual(['11']);
});

test('a note without its discussion is waited for, one that was deleted is not', async () => {
  write(1, 11);
  hidden = [11];
  receiver.start();
  await clock.advance(0);
  expect((await receiver.publicState(profile!)).error).toBe('gitlab_discussion_unavailable');
  notes[1]!.length = 0;
  await clock.advance(minute);
  expect((await receiver.publicState(profile!)).error).toBe('');
});

test('a note that a copy of the database does not have yet is waited for, but not for ever', async () => {
  write(1, 11);
  await clock.advance(5000);
  write(1, 12);
  hidden = [11, 12];
  failing = (path) => (/notes\/\d/.test(path) ? new Failure('gitlab_object_unavailable') : undefined);
  receiver.start();
  await clock.advance(0);
  expect((await receiver.publicState(profile!)).error).toBe('');
  hidden = [];
  await clock.advance(minute);
  expect(relayed).toEqual(['11', '12']);

  write(1, 13);
  hidden = [13];
  await clock.advance(2 * minute);
  asked = [];
  await clock.advance(minute);
  // As in any quiet minute.
  expect(asked).toHaveLength(3);
});

test('a stop does not wait for an instance that is silent, and what came meanwhile is not lost', async () => {
  write(1, 11);
  failing = () => new Promise<never>(() => {});
  receiver.start();
  await clock.advance(0);
  await receiver.stop();
  expect(clock.pending).toBe(0);
  failing = () => undefined;
  receiver.start();
  await clock.advance(0);
  expect(relayed).toEqual(['11']);
});

test('nothing is asked with an account or a token that has changed since', async () => {
  const before = profile!;
  receiver.start();
  await clock.advance(0);
  profile = null;
  asked = [];
  await clock.advance(2 * minute);
  expect(asked).toEqual([]);
  profile = { ...before, gitlab: { own: { ...before.gitlab!.own!, account_id: '8' } } };
  receiver.start();
  await clock.advance(minute);
  // Another person's token says nothing about what the first one bound.
  expect(asked).toEqual([]);
});

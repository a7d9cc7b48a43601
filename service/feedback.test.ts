/*
 * Runs a real local service and follows feedback from the moment it is written to the computers
 * that fetch it. Each test starts with a fresh service and one signed-in `computer`; a further
 * `connect()` adds another. Feedback is set off through `service.control`, or reported by a
 * computer, and then read back over the same HTTP routes and push connection that a desktop would
 * use. Binding an artifact decides which computer gets the task.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { artifactIdentity, type ArtifactIdentity } from '../app/lib/domain/artifacts/artifact-identity.js';
import { normalizeDomainEvent } from '../app/lib/domain/events/event-normalization.js';
import { signDevice } from '../app/lib/domain/account/device-proof.js';
import { knownDevice } from '../test/support/device.js';
import { startService, type LocalService } from './server.js';

const pull = 'https://github.com/acme/app/pull/7';
let service: LocalService;
let computer: Awaited<ReturnType<typeof connect>>;

/**
 * Reads the current `service`, so it can only run once `beforeEach` has started one.
 */
async function connect() {
  const { send, caps, identity } = await knownDevice(service);
  const { device, privateKey } = identity;
  const call = (path: string, data?: unknown) => send(`/api/v1/${path}`, data);
  return {
    call,
    /** Ties the artifact at this address to a conversation on this computer. Gives the binding's id. */
    async bind(url: string, runtime?: string, identity?: ArtifactIdentity): Promise<string> {
      // A given identity skips the lookup, for addresses on a self-hosted instance. Otherwise the
      // service itself says which object the address stands for.
      const object = identity ?? (await call('artifact-bindings/resolve', { url, purpose: 'bind' })).object;
      const binding_id = randomBytes(16).toString('hex');
      // The signed claims name the service and space as the service itself reports them, so the
      // proof fits this instance.
      const { originService, spaceId: space } = caps;
      const claims = { v: 1, purpose: 'artifact-binding', service: originService, space, device };
      const proof = signDevice({ ...claims, object: object.externalId, binding_id, runtime }, privateKey);
      await call('artifact-bindings/bind', { version: 1, binding_id, object, proof, url, locally_verified: false });
      return binding_id;
    },
  };
}

beforeEach(async () => {
  service = await startService();
  // Registered before `connect()`, so the service stops even when connecting fails.
  onTestFinished(service.stop);
  computer = await connect();
});

async function listen({ call }: typeof computer) {
  const { url, token } = await call('push-ticket', { signalPushVersion: 1 });
  // Only the first "http" is replaced, which turns http into ws and https into wss. Each `open()`
  // presents the same token again, which the ticket test relies on.
  const open = () =>
    new WebSocket(`${url}/connect`.replace('http', 'ws'), { headers: { authorization: `Bearer ${token}` } });
  const socket = open();
  const hints: unknown[] = [];
  socket.on('message', (data: Buffer) => hints.push(JSON.parse(data.toString())));
  // Waiting here means that a hint caused after `listen` returns has a connection to arrive on.
  await once(socket, 'open');
  return { open, socket, hints };
}

test('a comment reaches every computer, and with the same id the one that made the artifact', async () => {
  const other = await connect();
  const binding = await computer.bind(pull);
  const here = await listen(computer);
  const there = await listen(other);
  // The fragment must not matter: the artifact was bound without "#top", and the signal below
  // carries the plain address.
  const { id } = service.control.comment({ url: `${pull}#top`, text: 'Shorter, please', author: 'Ana' });

  const signals = 'github-signals?updates=1';
  const { items } = await computer.call(signals);
  expect(items).toMatchObject([{ id, text: 'Shorter, please', object: { url: pull } }]);
  await computer.call('github-signals/received', { ids: [id] });
  expect(await computer.call(signals)).toEqual({ items: [], hasMore: false });
  // Receipt counts per computer: the first one has just cleared its list, and the other still gets
  // the same items.
  expect((await other.call(signals)).items).toEqual(items);
  // One comment is one event, however many computers read it.
  expect(await computer.call('usage')).toMatchObject({ usage: { events: 1 } });

  // "%2C" is the comma between two runtimes. The binding named none, yet its task is offered here
  // and not for "codex" alone, so it runs under "openclaw".
  const dispatches = 'dispatches?runtimes=codex%2Copenclaw';
  const tasks = (await computer.call(dispatches)).items;
  expect(tasks).toMatchObject([{ id, binding_id: binding, binding_version: 1, message: items[0].github_message }]);
  expect(normalizeDomainEvent({ version: 1, id, payload: tasks[0] }, 0)).toMatchObject({
    ...{ title: 'PR 新评论', text: 'Shorter, please', actor: 'Ana', repo: 'acme/app', pr_number: '7' },
  });
  expect((await computer.call('dispatches?runtimes=codex')).items).toEqual([]);
  expect((await other.call(dispatches)).items).toEqual([]);

  const changed = { v: 1, type: 'signals_changed', source: 'github' };
  // `toEqual` compares the whole list, so a second hint of the same kind, or a dispatch hint to
  // the other computer, would fail here.
  expect(here.hints).toEqual([changed, { v: 1, type: 'dispatches_changed' }]);
  expect(there.hints).toEqual([changed]);
});

test('a task is taken and reported as often as answers get lost, and not after somebody resolved it', async () => {
  await computer.bind(pull, 'codex');
  const [first, second] = ['One', 'Two'].map((text) => service.control.comment({ url: pull, text }).id);
  // Resolved before the computer takes it, so both rounds below must leave `second` out.
  await computer.call(`dispatches/${second}/resolve`, { action: 'ack' });
  // The second round stands for a retry after a lost answer, and must get the same ids although
  // the task is already "received".
  for (let times = 0; times < 2; times++) {
    expect(await computer.call('dispatches/received', { ids: [first, second] })).toEqual({ ids: [first] });
  }
  expect((await computer.call('dispatches?runtimes=codex')).items).toEqual([]);
  const receipt = (action: string) => ({ items: [{ id: first, action, error: '', updated: 1 }] });
  // "uncertain" keeps the task, the first "ack" removes it, and the second finds nothing but must
  // still succeed.
  for (const action of ['uncertain', 'ack', 'ack']) await computer.call('dispatches/receipts', receipt(action));
  expect(await computer.call('dispatches/received', { ids: [first] })).toEqual({ ids: [] });
});

test('a comment that a computer reports reaches the one that made the artifact, now or later, and once', async () => {
  const place = { instance_url: 'http://git.lan', project_id: '5', number: '7', url: 'http://git.lan/a/b/7' };
  const report = (note_id: string) =>
    computer.call('gitlab/comment-references', { version: 1, ...place, binding_id: 'b', note_id, discussion_id: 'd' });
  // Nothing is bound yet, so the report waits. Repeating it must not store the note twice, which
  // the list of two below would show.
  expect(await report('11')).toEqual({ ok: true, pending: true });
  expect(await report('11')).toEqual({ ok: true, pending: true });

  const other = await connect();
  // The object id "5_7" joins the project id and number from `place`, which is how the report
  // finds this binding.
  await other.bind(place.url, 'openclaw', artifactIdentity('gitlab', 'merge_request', '5_7', 'http://git.lan'));
  // Sent a third time, now that a binding exists: the answer is no longer pending, and the note
  // still arrives once.
  expect(await report('11')).toEqual({ ok: true });
  expect(await report('12')).toEqual({ ok: true });
  const { items } = await other.call('dispatches?runtimes=openclaw');
  const notes = items.map(({ message }: { message: string }) => JSON.parse(message) as unknown);
  const type = 'gitlab_comment_reference';
  // Array lengths must match too, so three reports of note 11 and one of note 12 have to give
  // exactly two tasks.
  expect(notes).toMatchObject([
    { type, note_id: '11' },
    { type, note_id: '12' },
  ]);
  // The task goes to the computer that bound the artifact, not to the one that reported the
  // comment.
  expect((await computer.call('dispatches?runtimes=openclaw')).items).toEqual([]);
  await expect(computer.call('gitlab/comment-references', { number: '7' })).rejects.toThrow(
    'invalid_comment_reference',
  );
});

test('a push connection needs a fresh ticket, and can be cut', async () => {
  const { open, socket } = await listen(computer);
  // Reuses the token that `listen` has already spent. Because "error" is the awaited event itself,
  // `once` returns the refusal as a value instead of throwing it.
  const [refusal] = await once(open(), 'error');
  expect(String(refusal)).toContain('401');
  service.control.disconnect();
  // Would wait until the test times out if the connection stayed open.
  await once(socket, 'close');
});

/**
 * Used twice in the Frame.io address; there, replacing the first 0 with 1 gives the second id a
 * different first digit.
 */
const uuid = '01234567-89ab-4cde-8f01-23456789abcd';

test.each([
  'https://gitlab.com/acme/app/-/merge_requests/3',
  'https://gitee.com/acme/app/pulls/3',
  'https://linear.app/acme/issue/APP-7',
  'https://bitbucket.org/acme/app/pull-requests/7',
  'https://www.notion.so/Plan-0123456789abcdef0123456789abcdef',
  `https://next.frame.io/project/${uuid}/view/${uuid.replace('0', '1')}?share=1`,
  'https://www.figma.com/design/abcdefgh1234/Garden',
  'https://www.figma.com/file/abcdefgh1234/Garden',
  'https://app.clickup.com/t/86a1',
  'https://app.clickup.com/t/90012/86a1',
  'https://docs.google.com/document/d/plan',
  'https://docs.google.com/spreadsheets/d/plan',
  'https://docs.google.com/presentation/d/plan',
])('what is written at %s comes from its own source', async (url) => {
  // Binds without a runtime, so the task is fetched below under "openclaw".
  await computer.bind(url);
  const { id } = service.control.comment({ url, text: 'Why?' });
  expect((await computer.call('collaboration-signals')).items).toMatchObject([{ id }]);
  const [payload] = (await computer.call('dispatches?runtimes=openclaw')).items;
  // The excluded title means "external event", which says nothing about the source. Each address
  // must lead to a more specific one.
  expect(normalizeDomainEvent({ version: 1, id, payload }, 0).title).not.toBe('外部事件');
});

test('delivery moves to the computers in steps', async () => {
  service.control.changeAccount({ delivery: { mode: 'cloud', version: 4 } });
  // Version 3 is stale against 4. The refusal must change nothing, or the same step with version 4
  // would fail next.
  await expect(computer.call('delivery-mode', { action: 'prepare', version: 3 })).rejects.toThrow();
  expect(await computer.call('delivery-mode', { action: 'prepare', version: 4 })).toMatchObject({ mode: 'migrating' });
  // Preparing raised the version from 4 to 5, so the commit has to name 5.
  await computer.call('delivery-mode', { action: 'commit', version: 5, app_id: 'cli_1' });
  expect(await computer.call('state')).toMatchObject({ delivery: { mode: 'local' } });
});

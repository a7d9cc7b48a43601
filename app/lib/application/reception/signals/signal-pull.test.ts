import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  documentComment,
  githubComment,
  hex,
  mail,
  mark,
  pixel,
  share,
  websiteUpdate,
} from '../../../../../test/support/signals.js';
import { bindingName, testBinding } from '../../../../../test/support/store/bindings.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import type { AccountContext } from '../../../contracts/account.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { SignalCapabilities } from '../../../contracts/reception/signals.js';
import { artifactIdentity } from '../../../domain/artifacts/artifact-identity.js';
import { saveArtifactBinding } from '../../../repositories/artifacts/artifact-store.js';
import { clearSignalHistory, readSignalEvent } from '../../../repositories/reception/signal-inbox.js';
import { createSignalPull } from './signal-pull.js';

const everything: SignalCapabilities = {
  push: true,
  github: true,
  githubUpdates: true,
  collaboration: true,
  workspace: true,
  batch: true,
  browserMark: true,
  markLocalImages: true,
  gmail: true,
  share: true,
};
const account = { deviceId: 'd'.repeat(32), paused: false };
const picture = 'https://pictures.example/1';

let inbox: string;
let folder: string;
let answers: Record<string, unknown>;
let calls: [string, unknown?][];
let events: string[];
let owner: typeof account;
let pictures: string[];

beforeEach(() => {
  folder = temporaryFolder();
  inbox = join(folder, 'signals.sqlite');
  [answers, calls, events, owner, pictures] = [{}, [], [], { ...account }, [pixel]];
});

function pull(source: 'github' | 'collaboration' | 'gmail' | 'share', capabilities = everything) {
  const context = { owner, current: () => owner, assertCurrent() {} } as unknown as AccountContext<ProfileView>;
  const receive = createSignalPull({
    captureContext: () => context,
    inboxFile: () => inbox,
    statePath: () => join(folder, 'state'),
    async authenticatedRequest(_owner, endpoint, data) {
      calls.push(data === undefined ? [endpoint] : [endpoint, data]);
      const answer = answers[endpoint.split('?')[0]!];
      if (answer instanceof Error) throw answer;
      return answer ?? {};
    },
    screenshot: async () => pictures.shift() ?? '',
    publish: (type) => void events.push(type),
    log: async (_module, message) => void events.push(message),
  });
  return receive({ signal: new AbortController().signal, assertCurrent() {} }, source, capabilities);
}

const github = '/api/v1/github-signals';
const collaboration = '/api/v1/collaboration-signals';

test('a page is acknowledged once it is kept, and again when the answer got lost', async () => {
  answers[github] = { items: [githubComment(1), githubComment(2)], hasMore: true };
  answers[`${github}/received`] = new Error('lost');
  await expect(pull('github')).rejects.toThrow('lost');
  expect(readSignalEvent(inbox, hex(2))).toMatchObject({ id: hex(2) });
  delete answers[`${github}/received`];
  clearSignalHistory(inbox);
  expect(await pull('github')).toBe(false);
  expect(calls.slice(2)).toEqual([[`${github}?updates=1`], [`${github}/received`, { ids: [hex(1), hex(2)] }]]);
  expect(events).toEqual(['events.changed', 'usage.changed']);
});

test('a comment is linked with the binding of its artifact, whatever else came with it', async () => {
  saveArtifactBinding(join(folder, 'state'), { ...testBinding(41), device_id: account.deviceId });
  answers[github] = { items: [githubComment(1, { object: { externalId: 7 } }), githubComment(2)] };
  await pull('github');
  const links = [1, 2].map((id) => readSignalEvent(inbox, hex(id))!.local_binding_id);
  expect(links).toEqual([undefined, bindingName(41)]);
});

test('feedback on what an earlier identity of this computer has linked names that link', async () => {
  const former = testBinding(41);
  const documents = {
    ...testBinding(42),
    object: { ...former.object, ...artifactIdentity('feishu', 'docx', 'token') },
  };
  for (const binding of [former, documents]) saveArtifactBinding(join(folder, 'state'), binding);
  const { object } = former;
  const said = (event: string, body: string, change = {}) => {
    const github_message = JSON.stringify({ type: 'github_pr_event', event_type: event, body });
    return { event, object, github_message, ...change };
  };
  answers[github] = {
    items: [
      githubComment(1, said('issue_comment', 'Shorter, please')),
      githubComment(2, said('issue_comment', 'Shorter, please', { action: 'deleted' })),
      githubComment(3, said('pull_request_review', '')),
      githubComment(4, said('pull_request', 'A plan', { topic: 'pull_request' })),
    ],
  };
  answers[collaboration] = { items: [documentComment(5)] };
  await pull('github');
  await pull('collaboration');
  const links = [1, 2, 3, 4, 5].map((id) => readSignalEvent(inbox, hex(id))!.former_binding_id);
  expect(links).toEqual([bindingName(41), undefined, undefined, undefined, bindingName(42)]);
});

test('unreadable bindings cost the binding, never the signal', async () => {
  mkdirSync(join(folder, 'state.bindings.sqlite'));
  answers[github] = { items: Array.from({ length: 20 }, (_, id) => githubComment(id)) };
  expect(await pull('github')).toBe(true);
  expect(events).toEqual(['产物关联核对失败，已保留本地记录', 'events.changed', 'usage.changed']);
});

test('what is not offered is not asked for', async () => {
  const nothing = Object.fromEntries(Object.keys(everything).map((name) => [name, false])) as never;
  for (const source of ['github', 'collaboration', 'gmail', 'share'] as const) {
    expect(await pull(source, nothing)).toBe(false);
  }
  expect(calls).toEqual([]);
  await pull('collaboration', { ...(nothing as SignalCapabilities), collaboration: true }).catch(() => {});
  await pull('collaboration').catch(() => {});
  expect(calls).toEqual([[collaboration], [`${collaboration}?browser_mark=1&workspace=1&batch2=1`]]);
});

test('a mark without its picture is left for later, and holds back nothing else', async () => {
  const marks = [mark(1), mark(2), mark(3, { attachment_id: null })];
  answers[collaboration] = { items: [...marks, share(4), websiteUpdate(5)] };
  for (const id of [1, 2]) answers[`${collaboration}/${hex(id)}/attachments/${'a'.repeat(48)}`] = { url: picture };
  await expect(pull('collaboration')).rejects.toThrow('image_unavailable');
  expect(events).toEqual(['网页截图等待保存到本机', 'events.changed', 'usage.changed']);
  expect(readSignalEvent(inbox, hex(2))).toBeNull();
  const received = {
    ids: [hex(4)],
    browser_mark_ids: [hex(1), hex(3)],
    browser_mark_saved_ids: [hex(1)],
    websub_ids: [hex(5)],
  };
  expect(calls.at(-1)).toEqual([`${collaboration}/received`, received]);

  pictures = [pixel];
  answers[collaboration] = { items: marks };
  await pull('collaboration', { ...everything, markLocalImages: false });
  expect(calls.at(-1)![1]).toEqual({ ids: [], browser_mark_ids: [hex(1), hex(2), hex(3)] });
  expect(pictures).toEqual([]);
});

test('a mark whose picture the service has deleted comes without it', async () => {
  answers[collaboration] = { items: [mark(1), mark(2)] };
  answers[`${collaboration}/${hex(1)}/attachments/${'a'.repeat(48)}`] = { deleted: true };
  answers[`${collaboration}/${hex(2)}/attachments/${'a'.repeat(48)}`] = { url: picture };
  expect(await pull('collaboration')).toBe(false);
  expect(readSignalEvent(inbox, hex(1))).toMatchObject({ id: hex(1) });
  expect(calls.at(-1)![1]).toMatchObject({ browser_mark_ids: [hex(1), hex(2)], browser_mark_saved_ids: [hex(2)] });
});

test('a mark that the user has cleared is not offered for ever', async () => {
  answers[collaboration] = { items: [mark(1)] };
  answers[`${collaboration}/${hex(1)}/attachments/${'a'.repeat(48)}`] = { url: picture };
  await pull('collaboration');
  clearSignalHistory(inbox);
  pictures = [pixel];
  await pull('collaboration');
  expect(calls.at(-1)![1]).toMatchObject({ browser_mark_ids: [hex(1)] });
});

test.each([[[mail(1), share(2)]], [[null]], [{}]])(
  'a page with something else among the mails is refused',
  async (items) => {
    answers['/api/v1/gmail-signals'] = { items };
    await expect(pull('gmail')).rejects.toThrow('invalid_collaboration_signal_response');
    expect(calls).toHaveLength(1);
  },
);

test('a pause ends the pull before anything is kept', async () => {
  answers['/api/v1/gmail-signals'] = { items: [mail(1)], hasMore: true };
  owner.paused = true;
  await expect(pull('gmail')).rejects.toThrow('receiver_paused');
  expect(readSignalEvent(inbox, hex(1))).toBeNull();
  owner.paused = false;
  expect(await pull('gmail')).toBe(true);
});

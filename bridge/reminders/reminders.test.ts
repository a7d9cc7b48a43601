import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Failure } from '../../app/lib/contracts/failure.js';
import type { ReminderPolicy, ReminderTarget } from '../../app/lib/contracts/reception/reminders.js';
import { noticeKey, readNotice } from '../../app/lib/host/reception/notices.js';
import { createNotificationProcess } from '../../app/lib/host/reception/notification-process.js';
import { hurriedBridge } from '../../test/support/bridge/hurried-bridge.js';
import { companyNetwork } from '../../test/support/company-network.js';
import { loopback } from '../../test/support/loopback.js';
import { temporaryFolder } from '../../test/support/temporary.js';
import { tlsServer } from '../../test/support/tls-server.js';
import { dueNotices, markDue } from './due.js';
import { createNotice } from './notice.js';
import { createPlatform } from './platform.js';
import { testMessage } from './sender.js';

const id = 'a'.repeat(64);
const person: ReminderTarget = {
  id,
  kind: 'existing',
  provider: 'lark',
  enabled: true,
  appId: 'cli_app',
  receiver: 'open_id',
  address: 'ou_ana',
  key: 'b'.repeat(64),
  name: 'Ana',
  location: 'Ana',
  locale: 'account',
};

type Answer = { status: number; body: string } | 'drop';

/** A platform that keeps what it gets, and the Bridge's commands against it. */
async function reminders(policy: Partial<ReminderPolicy> = {}) {
  const sent: any[] = [];
  const platform = {
    answer: { status: 200, body: '{"code":0}' } as Answer,
    /** One place where it says no. */
    refuse: undefined as { path: string; answer: Answer } | undefined,
  };
  const origin = await loopback((request, response) => {
    let text = '';
    request.on('data', (chunk: Buffer) => (text += chunk.toString()));
    request.on('end', () => {
      const say = (answer: Answer) =>
        answer === 'drop' ? response.destroy() : response.writeHead(answer.status).end(answer.body);
      const { refuse } = platform;
      if (refuse && request.url!.includes(refuse.path)) return say(refuse.answer);
      if (request.url!.includes('/auth/')) return response.end('{"code":0,"tenant_access_token":"t-1"}');
      sent.push({ url: request.url, ...(JSON.parse(text) as object) });
      say(platform.answer);
    });
  });
  // The platform gets the usual time to answer in.
  const binary = await hurriedBridge(1);
  const variables: NodeJS.ProcessEnv = { ...process.env, REMINDER_PLATFORM: origin };
  const environment = () => variables;
  const { run } = createNotificationProcess({
    binary: () => binary,
    environment,
    bridgeEnvironment: environment,
    secrets: () => [],
  });
  const dir = temporaryFolder();
  mkdirSync(dir, { recursive: true });
  const whole: ReminderPolicy = { version: 1, enabled: true, scope: 'all', targets: [person], ...policy };
  writeFileSync(join(dir, 'policy.json'), JSON.stringify(whole), { mode: 0o600 });
  const key = noticeKey('github', 'comment-1', '');
  return {
    run,
    dir,
    sent,
    variables,
    platform,
    key,
    note: (handling = 'agent') => {
      const message = {
        type: 'github_pr_event',
        event_type: 'issue_comment',
        actor: 'Ana',
        body: '<at user_id="all">',
      };
      const payload = { source_event_id: 'comment-1', message: JSON.stringify(message) };
      return createNotice(dir, { version: 1, id: 'task', payload }, handling, true, Date.now());
    },
    pump: (credentials: object = { [id]: { secret: 's' } }) => run('pump', { dir, credentials }),
    results: () =>
      readNotice(dir, key)!.deliveries.map(({ status, error }) => [status, error].filter(Boolean).join(' ')),
  };
}

test('a person is reminded of an event once, in the language of the account', async () => {
  const { note, pump, sent, results } = await reminders({ accountLocale: 'en' });
  await note();
  await note();
  await pump();
  await pump();
  expect(results()).toEqual(['sent']);
  expect(sent).toMatchObject([{ url: '/open-apis/im/v1/messages?receive_id_type=open_id', receive_id: 'ou_ana' }]);
  const { title, content } = JSON.parse(sent[0].content as string).zh_cn;
  const text = (text: string) => [{ tag: 'text', text }];
  expect(title).toBe('GitHub · Comments');
  expect(content.slice(0, 2)).toEqual([text('New PR comment'), text('Operator: Ana')]);
  // As plain text it addresses nobody.
  expect(content[3]).toEqual(text('<at user_id="all">'));
});

test('whoever is told that a notice is due finds it', async () => {
  const { note, dir } = await reminders();
  let noted = false;
  void note().then(() => (noted = true));
  while (!noted) {
    for (const due of await dueNotices(dir)) expect(readNotice(dir, due)).not.toBeNull();
  }
  expect(await dueNotices(dir)).toHaveLength(1);
});

test('a notice that a power cut has damaged holds back no other', async () => {
  const { note, pump, results, dir } = await reminders();
  const damaged = '0'.repeat(64);
  writeFileSync(join(dir, `${damaged}.json`), '', { mode: 0o600 });
  await markDue(dir, damaged);
  await note();
  expect(await pump()).toEqual({ damaged: [`${damaged}.json`] });
  expect(results()).toEqual(['sent']);
  expect(await dueNotices(dir)).toEqual([]);
});

test('only what no agent handles, if the user wants it so', async () => {
  const { note, pump, results } = await reminders({ scope: 'record' });
  await note('agent');
  await pump();
  expect(results()).toEqual([]);
});

test.each([
  ['refused', { status: 400, body: '{"code":230002}' }, 'failed lark_api_230002'],
  ['for later', { status: 429, body: '{}' }, 'pending rate_limited'],
  ['for later, by its code', { status: 400, body: '{"code":99991400}' }, 'pending rate_limited'],
  ['for later, as if all were well', { status: 200, body: '{"code":11232}' }, 'pending rate_limited'],
  ['silent', 'drop' as const, 'uncertain lark_delivery_outcome_unknown'],
])('a message that the platform leaves %s', async (_name, answer, result) => {
  const { note, pump, platform, results, run, dir, key } = await reminders();
  platform.answer = answer;
  await note();
  await pump();
  expect(results()).toEqual([result]);

  platform.answer = { status: 200, body: '{"code":0}' };
  await run('resolve', { dir, event: key, target: { id }, outcome: 'retry' });
  await pump();
  expect(results()).toEqual(['sent']);
});

test.each<Answer>(['drop', { status: 502, body: 'Bad Gateway' }, { status: 500, body: '{"code":1500}' }])(
  'a reminder waits while the platform answers a login with %j',
  async (answer) => {
    const { note, pump, platform, results, sent } = await reminders();
    platform.refuse = { path: '/auth/', answer };
    await note();
    await pump();
    expect(results()).toEqual(['pending network_unavailable']);
    platform.refuse = undefined;
    await pump();
    expect(results()).toEqual(['sent']);
    expect(sent).toHaveLength(1);
  },
);

test('what finds another computer in the place of the platform has surely not been sent', async () => {
  const { origin } = await tlsServer();
  const { sendToGroup } = createPlatform({ provider: 'lark', origin });
  const sent = sendToGroup({ webhook: `${origin}/hook`, signing: '' }, testMessage(person));
  await expect(sent).rejects.toThrow('network_unavailable');
});

test('what a proxy keeps from the platform has surely not been sent', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new Failure('service_proxy_failed')));
  onTestFinished(() => void vi.unstubAllGlobals());
  const { sendToGroup } = createPlatform({ provider: 'lark' });
  const sent = sendToGroup({ webhook: 'https://lark.example/hook', signing: '' }, testMessage(person));
  await expect(sent).rejects.toThrow('network_unavailable');
});

test('a reminder takes the proxy of a company', async () => {
  const { note, pump, sent, variables } = await reminders();
  const network = await companyNetwork(variables.REMINDER_PLATFORM!);
  Object.assign(variables, network.environment(), { REMINDER_PLATFORM: network.url });
  await note();
  await pump();
  expect(sent).toHaveLength(1);
  expect(new Set(network.tunnels)).toEqual(new Set(['service.example:443']));
});

test('a sender that was killed in the middle leaves the message in doubt', async () => {
  const { note, pump, results, dir, key, sent } = await reminders();
  await note();
  const notice = readNotice(dir, key)!;
  notice.deliveries[0]!.status = 'running';
  writeFileSync(join(dir, `${key}.json`), JSON.stringify(notice), { mode: 0o600 });
  await pump();
  expect(results()).toEqual(['uncertain']);
  expect(sent).toEqual([]);
});

test.each([
  ['verify', '/auth/', { code: 10014 }, 'lark_app_verification_10014'],
  ['verify', '/bot/', { code: 11205 }, 'lark_bot_identity_unavailable'],
  ['lookup', '/contact/', { code: 99991672 }, 'lark_contact_permission_denied'],
  ['test', '/messages', { code: 99991679 }, 'lark_message_permission_99991679'],
  [
    'test',
    '/messages',
    { code: 230001, error: { field_violations: [{ field: 'receive_id' }] } },
    'lark_message_parameter_230001_receive_id',
  ],
  [
    'test',
    '/messages',
    { code: 230001, msg: 'invalid parameter, ext=invalid uuid' },
    'lark_message_parameter_230001_uuid',
  ],
  ['test', '/messages', { code: 230001, msg: 'invalid content' }, 'lark_api_230001'],
] as const)('%s: what the platform refuses at %s with %j is called %s', async (action, path, refusal, code) => {
  const { run, dir, platform } = await reminders();
  platform.refuse = { path, answer: { status: 400, body: JSON.stringify(refusal) } };
  const input = { dir, target: person, credentials: { [id]: { secret: 's' } }, email: 'ana@example.com' };
  await expect(run(action, input)).rejects.toThrow(code);
});

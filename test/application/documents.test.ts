import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import type { DocumentSource } from '../../app/lib/contracts/sources/connections-state.js';
import type { ReceiverAppState } from '../../app/lib/contracts/sources/receiver-apps.js';
import { agentsIn, connectedOpenClaw } from '../support/agents/application.js';
import { readStoredProfile, startApplicationProcess, type ApplicationOptions } from '../support/application.js';
import { placeBridge } from '../support/programs.js';
import { foundIn, textOf } from '../support/secrets.js';
import { testVault } from '../support/vault.js';

const patience = { timeout: 60_000 };
const ready: DocumentSource = { status: 'ready', connection: 'connected' };

/** Says yes to the code in the picture, as a phone does. */
async function agree(service: { address: string }, { verificationURL }: ReceiverAppState) {
  const { host, pathname, search } = new URL(verificationURL!);
  const page = await fetch(`${service.address}/platforms/${host}${pathname}${search}`);
  expect(page.status, await page.text()).toBe(200);
}

/** A conversation looks after the document, and comments on it can come. */
async function boundDocument(provider: 'feishu' | 'lark', url: string, options?: Partial<ApplicationOptions>) {
  const computer = await connectedOpenClaw(options);
  const { service, openclaw, application } = computer;
  const setup = application.tavirn[`${provider}Setup`];
  await application.tavirn.start();
  const begun = await setup({ action: 'begin' });
  expect(begun).toMatchObject({ pending: true, configured: false, qr: expect.stringMatching(/^data:image/) });
  const code = (await readStoredProfile(application))[`${provider}Registration`]!.deviceCode;
  await agree(service, begun);
  await expect.poll(async () => (await setup({ action: 'status' })).source, patience).toMatchObject(ready);

  const chat = await openclaw.open({ name: 'garden' });
  const { steps } = await openclaw.say(chat, `Look after ${url}`);
  expect(steps).toMatchObject([{ answer: { status: 'verified' } }]);
  const { secret } = (await readStoredProfile(application))[provider]!;
  return { ...computer, chat, secrets: [code, secret] };
}

test.each([
  ['feishu', 'https://acme.feishu.cn/docx/Garden7'],
  ['lark', 'https://acme.larksuite.com/wiki/Garden7'],
] as const)('a comment on %s comes back into the conversation that wrote the document', async (provider, url) => {
  const { service, openclaw, application, chat, secrets } = await boundDocument(provider, url);
  service.control.comment({ url, text: 'Please water the roses.' });
  const delivered = async () => (await openclaw.transcript(chat))[1]?.steps.at(-1);
  await expect.poll(delivered, patience).toMatchObject({ answer: { status: 'complete' } });
  expect(foundIn(textOf(application.dataFolder), secrets)).toEqual([]);
});

test('where no receipts are kept, the agent answers directly, and lets its own answer be', async () => {
  const { service, openclaw, application } = await connectedOpenClaw();
  await application.tavirn.start();
  const url = 'https://docs.google.com/document/d/planting-plan';
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  service.control.comment({ url, text: 'Please water the roses.' });
  const steps = async () => (await openclaw.transcript(chat)).slice(1).flatMap((turn) => turn.steps);
  await expect.poll(steps, patience).toMatchObject([{ answer: { native_id: expect.any(String) } }, { answer: {} }]);
});

test('of two computers with one app, the one whose chat wrote the document gets each comment', async () => {
  const garden = 'https://acme.feishu.cn/docx/Garden7';
  const orchard = 'https://acme.feishu.cn/docx/Orchard8';
  const first = await boundDocument('feishu', garden);
  const { service } = first;
  const { appId, secret } = (await readStoredProfile(first.application)).feishu!;

  const second = await connectedOpenClaw({ service });
  const { tavirn } = second.application;
  await tavirn.start();
  await tavirn.feishuSetup({ action: 'bind', appId, secret: ` ${secret} ` });
  const source = async () => (await tavirn.feishuSetup({ action: 'status' })).source;
  await expect.poll(source, patience).toMatchObject(ready);
  const chat = await second.openclaw.open({ name: 'orchard' });
  await second.openclaw.say(chat, `Look after ${orchard}`);

  // The platform tells either computer, whichever.
  const comments = Array.from({ length: 6 }, (_, index) =>
    service.control.comment({ url: index % 2 ? garden : orchard, text: 'Please water it.' }),
  );
  const told = async ({ openclaw }: typeof second, in_: string) => {
    const messages = (await openclaw.transcript(in_)).map(({ message }) => message).join('\n');
    return comments.map(({ id }) => messages.includes(`"comment_id":"${id}"`));
  };
  await expect.poll(() => told(second, chat), patience).toEqual([true, false, true, false, true, false]);
  await expect.poll(() => told(first, first.chat), patience).toEqual([false, true, false, true, false, true]);
});

test('killed before or after the service has heard of a comment, the application delivers it, and once', async () => {
  const url = 'https://acme.feishu.cn/docx/Garden7';
  const vaultKey = randomBytes(32);
  const { service, openclaw, application, chat } = await boundDocument('feishu', url, { vault: testVault(vaultKey) });
  await application.quit();
  const begin = async () => {
    const next = await startApplicationProcess(service, application.dataFolder, vaultKey, agentsIn(openclaw.home));
    await placeBridge(next.applicationFolder);
    await next.ask('start');
    return next;
  };

  const path = '/api/v1/feishu/comment-references';
  const cutOff = await begin();
  service.control.fail({ path, fault: { status: 503, body: '{}' } });
  const refused = service.control.comment({ url, text: 'Please water the roses.' });
  const reports = () => service.control.seen().filter(({ call }) => call.endsWith(path)).length;
  await expect.poll(reports, patience).toBe(1);
  const held = service.control.hold({ path });
  const heard = service.control.comment({ url, text: 'And the tulips.' });
  await held.reached;
  await cutOff.stop();
  held.release();

  await begin();
  const told = async () => {
    const messages = (await openclaw.transcript(chat)).map(({ message }) => message).join('\n');
    return [refused, heard].map(({ id }) => messages.split(`"comment_id":"${id}"`).length - 1);
  };
  await expect.poll(told, patience).toEqual([1, 1]);
  // Both were reported again by then.
  await expect.poll(reports, patience).toBeGreaterThanOrEqual(4);
  expect(await told()).toEqual([1, 1]);
});

import { expect, test } from 'vitest';
import type { ReceiverAppState } from '../../app/lib/contracts/sources/receiver-apps.js';
import { connectedOpenClaw } from '../support/agents/application.js';

/** Says yes to the code in the picture, as a phone does. */
async function agree(service: { address: string }, { verificationURL }: ReceiverAppState) {
  const { host, pathname, search } = new URL(verificationURL!);
  const page = await fetch(`${service.address}/platforms/${host}${pathname}${search}`);
  expect(page.status, await page.text()).toBe(200);
}

test.each([
  ['feishu', 'https://acme.feishu.cn/docx/Garden7'],
  ['lark', 'https://acme.larksuite.com/wiki/Garden7'],
] as const)('a comment on %s comes back into the conversation that wrote the document', async (provider, url) => {
  const { service, openclaw, application } = await connectedOpenClaw();
  const { tavirn } = application;
  const setup = tavirn[`${provider}Setup`];
  await tavirn.start();
  const begun = await setup({ action: 'begin' });
  expect(begun).toMatchObject({ pending: true, configured: false, qr: expect.stringMatching(/^data:image/) });
  await agree(service, begun);
  const source = async () => (await setup({ action: 'status' })).source;
  await expect.poll(source, { timeout: 20_000 }).toMatchObject({ status: 'ready', connection: 'connected' });

  const chat = await openclaw.open({ name: 'garden' });
  const { steps } = await openclaw.say(chat, `Look after ${url}`);
  expect(steps).toMatchObject([{ answer: { status: 'verified' } }]);
  service.control.comment({ url, text: 'Please water the roses.' });
  const delivered = async () => (await openclaw.transcript(chat))[1]?.steps.at(-1);
  await expect.poll(delivered, { timeout: 20_000 }).toMatchObject({ answer: { status: 'complete' } });
});

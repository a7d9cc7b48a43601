import { expect, test } from 'vitest';
import { connectedOpenClaw } from '../support/agents/application.js';

const path = '/api/v1/connections/gitlab/local';

/** With an agent that looks after a merge request on the user's own GitLab. */
async function begin() {
  const computer = await connectedOpenClaw();
  const { service, openclaw, application } = computer;
  const instance = `${service.address}/gitlab`;
  const url = `${instance}/ann/garden/-/merge_requests/3`;
  const saved = await application.tavirn.api(path, { action: 'save', instance, token: 'glpat-ann' });
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  return { ...computer, instance, url, saved, chat };
}

test("a comment on the user's own GitLab reaches the conversation, which answers in its place", async () => {
  const { service, openclaw, application, receipts, instance, url, saved, chat } = await begin();
  expect(saved.instances).toMatchObject([{ instance, display_name: 'ann', enabled: true }]);
  expect(JSON.stringify(saved)).not.toContain('glpat');
  const { native_id } = service.control.comment({ url, text: 'Please water the roses.' });
  await application.tavirn.start();

  const delivered = async () => (await openclaw.transcript(chat))[1];
  const last = async () => (await delivered())?.steps.at(-1);
  await expect.poll(last, { timeout: 20_000 }).toMatchObject({ answer: { status: 'complete' } });
  expect((await delivered())!.message).toContain(`Read comment ${native_id}`);
  expect(receipts()).toMatchObject([{ complete: true, operations: { answer: { status: 'confirmed' } } }]);
  expect((await application.tavirn.api('/api/v1/state')).gitlab_local).toMatchObject({ error: '', tracked: [{ url }] });
});

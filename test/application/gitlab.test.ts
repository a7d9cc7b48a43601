import { expect, test, vi } from 'vitest';
import { localService } from '../support/account.js';
import { connectedOpenClaw } from '../support/agents/application.js';
import { readStoredProfile, startApplication } from '../support/application.js';

const path = '/api/v1/connections/gitlab/local';

/** With an agent that looks after a merge request on the user's own GitLab. */
async function begin() {
  const computer = await connectedOpenClaw();
  const { service, openclaw, application } = computer;
  const instance = `${service.address}/gitlab`;
  const url = `${instance}/ann/garden/-/merge_requests/3`;
  const saved = await application.tavirn.api(path, { action: 'save', instance, token: 'glpat-ann' });
  const chat = await openclaw.open({ name: 'garden' });
  // This computer's clock is an hour fast, and set right afterwards.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  await openclaw.say(chat, `Look after ${url}`).finally(() => vi.useRealTimers());
  const answer = async () => (await openclaw.transcript(chat))[1]?.steps.at(-1);
  return {
    ...{ ...computer, instance, url, saved, chat },
    answered: () => expect.poll(answer, { timeout: 60_000 }).toMatchObject({ answer: { status: 'complete' } }),
  };
}

test("a comment on the user's own GitLab reaches the conversation, which answers in its place", async () => {
  const { service, openclaw, application, receipts, instance, url, saved, chat, answered } = await begin();
  expect(saved.instances).toMatchObject([{ instance, display_name: 'ann', enabled: true }]);
  expect(JSON.stringify(saved)).not.toContain('glpat');
  // What the user may not see fills whole pages.
  const discuss = () => {
    for (let count = 0; count < 100; count++) service.control.comment({ url, text: 'Budget', internal: true });
  };
  discuss();
  const { native_id } = service.control.comment({ url, text: 'Please water the roses.' });
  discuss();
  await application.tavirn.start();

  await answered();
  expect((await openclaw.transcript(chat))[1]!.message).toContain(`"comment_id":"${native_id}"`);
  expect(receipts()).toMatchObject([{ complete: true, operations: { answer: { status: 'confirmed' } } }]);
  expect((await application.tavirn.api('/api/v1/state')).gitlab_local).toMatchObject({ error: '', tracked: [{ url }] });

  // Its own answer comes back as a note like any other. Nobody has to read it again.
  await application.tavirn.stop(false);
  await application.tavirn.start();
  const settled = () => service.control.seen().filter(({ call }) => call === 'POST /api/v1/dispatches/receipts').length;
  await expect.poll(settled, { timeout: 20_000 }).toBe(2);
  expect(await openclaw.transcript(chat)).toHaveLength(2);

  service.control.moveProject({ from: 'ann/garden', to: 'ann/park' });
  await application.tavirn.stop(false);
  await application.tavirn.start();
  const trouble = async () => (await application.tavirn.api('/api/v1/state')).gitlab_local?.error;
  await expect.poll(trouble).toBe('gitlab_project_identity_mismatch');
});

test('an instance is proved before it is kept, and stays as it was after a failure', async () => {
  const service = await localService();
  const application = await startApplication({ service });
  await application.signIn();
  const instance = `${service.address}/gitlab`;
  const ask = (input: object) => application.tavirn.api(path, { instance, ...input });
  const stored = async () => Object.values((await readStoredProfile(application)).gitlab ?? {});

  await expect(ask({ action: 'save' })).rejects.toThrow('gitlab_authorization_required');
  await expect(ask({ action: 'save', token: 'unknown' })).rejects.toThrow('gitlab_authorization_required');
  await expect(ask({ action: 'save', token: 'glpat-ann', ca: 'none' })).rejects.toThrow('invalid_gitlab_ca');
  await expect(ask({ action: 'toggle', enabled: false })).rejects.toThrow('invalid_channel_action');
  for (const [address, code] of [
    ['https://gitlab.com/ann', 'gitlab_public_oauth_required'],
    ['http://gitlab.com', 'gitlab_http_private_required'],
  ]) {
    await expect(ask({ action: 'save', instance: address, token: 'glpat-ann' })).rejects.toThrow(code);
  }
  expect(await stored()).toEqual([]);

  const [saved] = (await ask({ action: 'save', token: 'glpat-ann' })).instances!;
  const written = `${service.address.replace('http', 'HTTP')}/gitlab/`;
  expect((await ask({ action: 'toggle', instance: written, enabled: false })).instances).toEqual([
    { ...saved, enabled: false },
  ]);
  await expect(ask({ action: 'save', token: 'glpat ann' })).rejects.toThrow('gitlab_authorization_required');
  // Only the token is new.
  await ask({ action: 'save', token: 'glpat-bob' });
  expect(await stored()).toMatchObject([{ token: 'glpat-bob', display_name: 'bob', enabled: false }]);
  await expect(ask({ action: 'remove' })).rejects.toThrow('invalid_channel_action');
  expect(await ask({ action: 'remove', confirm: true })).toMatchObject({ instances: [], tracked: [] });
  expect(await stored()).toEqual([]);
});

test('a GitLab that is silent holds up neither a stop nor a quit, and its comments come later', async () => {
  const { service, application, instance, url, answered } = await begin();
  const { tavirn } = application;
  service.control.comment({ url, text: 'Please water the roses.' });
  const quickly = async (work: Promise<unknown>) => {
    const begun = performance.now();
    await work;
    // Who waits for GitLab itself does so for 15 seconds.
    expect(performance.now() - begun).toBeLessThan(12_000);
  };

  const project = service.control.hold({ path: '/gitlab/api/v4/projects/ann%2Fgarden' });
  await tavirn.start();
  await project.reached;
  await quickly(tavirn.stop(false));
  project.release();
  await tavirn.start();
  await answered();

  const user = service.control.hold({ path: '/gitlab/api/v4/user' });
  const saving = tavirn.api(path, { action: 'save', instance, token: 'glpat-bob' });
  const outcome = saving.then(
    () => 'saved',
    (error: Error) => error.message,
  );
  expect(await Promise.race([user.reached, outcome])).toBeUndefined();
  await quickly(application.quit());
  expect(await outcome).toContain('gitlab_request_cancelled');
  expect(Object.values((await readStoredProfile(application)).gitlab!)).toMatchObject([{ token: 'glpat-ann' }]);
});

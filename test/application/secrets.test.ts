/*
 * Searches for known secrets wherever they could come out: in files, exports, command lines and
 * environments. The first test plants three tokens in the profile and goes through a process
 * stopped in the middle of a request, an export and a disconnect. The second looks at the agents
 * that are started for a piece of feedback. Both collect the secrets in `hidden` and expect
 * foundIn to return an empty list. They read /proc, so they need Linux.
 */
import { randomBytes } from 'node:crypto';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import type { ChildProcess } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createSecureStorage, openJSON } from '../../app/lib/host/secure-storage.js';
import { localService } from '../support/account.js';
import {
  changeStoredProfile,
  readStoredProfile,
  startApplication,
  startApplicationProcess,
} from '../support/application.js';
import { connectedOpenClaw } from '../support/agents/application.js';
import { startedWith } from '../support/processes.js';
import { foundIn, textOf } from '../support/secrets.js';
import { temporaryFolder } from '../support/temporary.js';
import { testVault } from '../support/vault.js';

const secrets = ['feishu-app-secret-0001', 'lark-app-secret-0002', 'glpat-gitlab-token-0003'];
const [feishu, lark, gitlab] = secrets as [string, string, string];

test('no secret is ever in the clear: not in a file, the log, the diagnostics or the arguments of a process', async () => {
  const commands: ChildProcess[] = [];
  const note = (message: unknown) => void commands.push((message as { process: ChildProcess }).process);
  // Node publishes each child process it creates on this channel. Subscribing before the first
  // start leaves none out, and unsubscribing needs the very same function.
  subscribe('child_process', note);
  onTestFinished(() => void unsubscribe('child_process', note));

  const service = await localService();
  // The key is made here because the separate process further down has to open the same vault.
  const vaultKey = randomBytes(32);
  const first = await startApplication({ service, vault: testVault(vaultKey) });
  const { dataFolder, vault } = first;
  await first.signIn();
  await first.quit();
  await changeStoredProfile(first, {
    feishu: { appId: 'cli_1', secret: feishu },
    lark: { appId: 'cli_2', secret: lark },
    gitlab: { ab: { instance: 'https://git.example', token: gitlab, enabled: true } },
  });
  const { key } = await readStoredProfile(first);
  const hidden = [...secrets, key];

  const crashing = await startApplicationProcess(service, dataFolder, vaultKey);
  // Puts each secret into an address on purpose, so that it gets as far as the log.
  for (const secret of hidden) await crashing.ask('api', `/api/v1/nothing?about=${secret}`);
  // Proves that the addresses were written at all; otherwise finding no secret would mean nothing.
  expect(textOf(dataFolder)).toContain('[REDACTED]');
  const held = service.control.hold({ path: '/api/v1/account/preferences' });
  // Not awaited, as the process is stopped while this request is held. The files are then searched
  // as such an end leaves them.
  void crashing.ask('preferences', { accountLocale: 'zh-CN' });
  await held.reached;
  // Has to come before the stop, because /proc shows the arguments of living processes only.
  expect(foundIn(readFileSync(`/proc/${crashing.pid}/cmdline`, 'latin1'), hidden)).toEqual([]);
  await crashing.stop();
  held.release();
  expect(foundIn(textOf(dataFolder), hidden)).toEqual([]);

  const last = await startApplication({ service, dataFolder, vault });
  expect(await last.status()).toMatchObject({ connected: true, localFeishu: { configured: true } });
  const exported = join(temporaryFolder(), 'diagnostics.json');
  // The answer to the save dialog has to be queued before the export asks for it.
  last.answers.saveFile.push({ canceled: false, path: exported });
  await last.tavirn.exportLogs({ scope: 'all' });
  expect(readFileSync(exported, 'utf8')).toContain('/api/v1/nothing?about=[REDACTED]');
  expect(foundIn(readFileSync(exported, 'utf8'), hidden)).toEqual([]);

  await last.tavirn.disconnect();
  expect(foundIn(textOf(dataFolder), hidden)).toEqual([]);
  await last.quit();
  // An empty list would let the next check pass without having looked at anything.
  expect(commands.length).toBeGreaterThan(0);
  expect(foundIn(commands.flatMap(({ spawnargs }) => spawnargs).join('\n'), hidden)).toEqual([]);
});

test('whoever answers feedback or gets an export learns no secret', async () => {
  const { service, openclaw, application } = await connectedOpenClaw();
  const { tavirn, dataFolder, vault } = application;
  const url = 'https://github.com/ann/garden/pull/7';
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  await tavirn.start();
  // While the reply is held, the agent's processes stay alive and can be looked at.
  const reply = service.control.hold({ path: '/api/v1/artifact-bindings/reply' });
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  await reply.reached;

  const [account] = readdirSync(join(dataFolder, 'spaces'));
  const route = JSON.parse(readFileSync(join(dataFolder, 'spaces', account!, 'device-route.json'), 'utf8'));
  // The private key is stored sealed, so it has to be opened here to know what to search for; `d`
  // is the private part of a JSON Web Key.
  const { privateKey } = (await openJSON(createSecureStorage(vault), route)).value as { privateKey: { d: string } };
  const hidden = [(await readStoredProfile(application)).key, privateKey.d];
  // The receiver is left out, as the check is about what the agents are given.
  const agents = startedWith(`HOME=${openclaw.home}`).filter(({ command }) => !command.includes('receiver.js'));
  // Makes sure that the agent's call is among the processes found, so the search below covers it.
  expect(agents.map(({ command }) => command)).toContainEqual(expect.stringContaining('gateway call agent'));
  const environments = agents.map(({ id }) => readFileSync(`/proc/${id}/environ`, 'latin1'));
  expect(foundIn([...environments, ...agents.map(({ command }) => command)].join('\n'), hidden)).toEqual([]);

  reply.release();
  await expect.poll(async () => (await openclaw.transcript(chat))[1]).toMatchObject({ status: 'ok' });
  const exported = ['log.json', 'timeline.json'].map((name) => join(temporaryFolder(), name));
  // The answers are used up in order: the log export takes log.json, the timeline export
  // timeline.json, which makes texts[1] the timeline.
  application.answers.saveFile.push(...exported.map((path) => ({ canceled: false, path })));
  await tavirn.exportLogs({ scope: 'all' });
  const { items } = await tavirn.relationships({ action: 'list' });
  const { authorizationRevision: authorization_revision } = await application.status();
  await tavirn.relationships({ action: 'export-timeline', conversation_id: items[0]!.id, authorization_revision });
  const texts = exported.map((file) => readFileSync(file, 'utf8'));
  expect(texts[1]).toContain('Please water the roses.');
  expect(foundIn([...texts, textOf(dataFolder), textOf(openclaw.home)].join('\n'), hidden)).toEqual([]);
});

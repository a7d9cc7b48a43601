import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventsRepository } from '../../app/lib/repositories/events/events-sqlite.js';
import { readDomain, unfinishedClearings } from '../../app/lib/repositories/storage/index.js';
import { localService } from '../support/account.js';
import { readStoredProfile, startApplication } from '../support/application.js';
import { fillStore } from '../support/store/history.js';
import { device, eventRecord } from '../support/store/records.js';
import { bundle, ended, start } from '../support/store/run.js';
import { temporaryFolder } from '../support/temporary.js';

test('a computer with a new identity still shows its history, and sends its reminders', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  const webhook = `https://open.feishu.cn/open-apis/bot/v2/hook/${'a'.repeat(16)}`;
  const settings = { enabled: true, scope: 'all' } as const;
  const save = () => first.tavirn.notifications({ action: 'save', kind: 'webhook', webhook, settings });
  await expect.poll(save).toMatchObject({ enabled: true });
  const { deviceId } = await readStoredProfile(first);
  const [account] = readdirSync(join(first.dataFolder, 'spaces'));
  const folder = join(first.dataFolder, 'spaces', account!);
  await first.quit();
  eventsRepository.save(join(folder, 'bridge.json.state'), deviceId, eventRecord('one'));
  rmSync(join(folder, 'device-route.json'));

  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  await second.tavirn.api('/api/v1/connections/notion/authorize', {});
  await expect.poll(() => readStoredProfile(second)).not.toMatchObject({ deviceId });
  await expect.poll(() => second.tavirn.api('/api/v1/events')).toMatchObject({ total: 1 });
  const reminders = () => second.tavirn.notifications({ action: 'status' });
  await expect.poll(reminders).toMatchObject({ enabled: true, targets: [{ unavailable: false }] });
});

test('a clearing that a crash cut off is finished at the next start, also when nobody is signed in to the account', async () => {
  const dataFolder = temporaryFolder();
  const statePath = join(dataFolder, 'spaces', 'a'.repeat(64), 'bridge.json.state');
  fillStore(statePath, ['one', 'two']);
  const script = await bundle('process.ts', temporaryFolder());
  await ended(start(script, { statePath, work: 'clear', dieAtPhase: 'planned' }));

  await startApplication({ service: await localService(), dataFolder });
  await expect.poll(() => unfinishedClearings(statePath)).toEqual([]);
  expect(readDomain(statePath, 'events', 'events', device)).toEqual([]);
});

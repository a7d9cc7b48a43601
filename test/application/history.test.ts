import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventsRepository } from '../../app/lib/repositories/events/events-sqlite.js';
import { localService } from '../support/account.js';
import { readStoredProfile, startApplication } from '../support/application.js';
import { eventRecord } from '../support/store/records.js';

test('a computer with a new identity still shows its history', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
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
});

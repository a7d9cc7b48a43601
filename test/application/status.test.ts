/*
 * Starts the application twice over one data folder and vault, and checks what its status tells
 * before sign-in, after it, and once a database has been overwritten. The first application signs
 * in and quits before the stored profile is changed, so the second one starts from the changed
 * profile.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { accountStatePath } from '../../app/lib/domain/account/account-scope.js';
import { domainFile } from '../../app/lib/repositories/storage/index.js';
import { localService } from '../support/account.js';
import { changeStoredProfile, readStoredProfile, startApplication } from '../support/application.js';

test('the status tells of the account without its secrets, and bears agents that cannot be read', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  expect(await first.status()).toMatchObject({ connected: false, registration: null, domainAgents: [] });
  await first.signIn();
  await first.quit();
  await changeStoredProfile(first, { lark: { appId: 'lark-app', secret: 'lark-secret' } });

  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  const status = await second.status();
  const { key } = await readStoredProfile(second);
  expect(status).toMatchObject({
    connected: true,
    localLark: { configured: true, appId: 'lark-app' },
    registration: { socket: join(second.dataFolder, 'agent.sock'), service: service.address },
  });
  // The whole status is searched as text, so a secret in any field, however deep, fails the test.
  expect(JSON.stringify(status)).not.toContain('lark-secret');
  expect(JSON.stringify(status)).not.toContain(key);

  const statePath = accountStatePath(second.dataFolder, await readStoredProfile(second));
  // Plain text in the place of a database makes the agents unreadable while the application runs.
  // The status must still resolve, with an empty list and the trouble told in dataCaptureError.
  writeFileSync(domainFile(statePath, 'agents'), 'not a database');
  const unread = await second.status();
  expect(unread.domainAgents).toEqual([]);
  expect(unread.dataCaptureError).not.toBe('');
});

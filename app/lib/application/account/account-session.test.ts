/*
 * Runs the account service against a local service and real files in a data folder, from signing
 * in to signing out. Several tests build a second core on the same root and vault to see what a
 * restart would find. The vault can be locked or lose its key, the service can answer for another
 * account, and lifecycle hooks can be made to fail. The results are read from the profile, the
 * epoch, the signal, the error codes and the recorded events.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import type { LocalService } from '../../../../service/server.js';
import { accountCore, localService } from '../../../../test/support/account.js';
import type { ProfileView } from '../../contracts/profile.js';
import { accountFolder } from '../../domain/account/account-scope.js';

let service: LocalService;
beforeEach(async () => void (service = await localService()));

const feishu = { appId: 'cli_1', secret: 'feishu-app-secret' };
const gitlab = { abc: { instance: 'https://git.example', token: 'gitlab-personal-token', enabled: true } };

/** Everything that stands in the data folder, as one text. */
function contents(folder: string): string {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // Reading as latin1 turns each byte into one character, so binary files can be searched too and
  // an ASCII secret would still be found in them.
  return files.map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1')).join('\n');
}

async function signedIn(core = accountCore()) {
  await core.account.connect(service.address, service.control.newKey(), 'official');
  return core;
}

describe('signing in', () => {
  test('lasts across a restart, and no secret is ever stored in the clear', async () => {
    const { root, vault, account } = await signedIn();
    await account.update((profile) => ({ ...profile, feishu, gitlab }));
    const before = account.profile!;
    const secrets = [before.key, feishu.secret, gitlab.abc.token];
    // Searches all files below the root, not just service.json, so a secret that was copied into
    // an account's own folder would show up as well.
    const assertSealed = () => secrets.forEach((secret) => expect(contents(root)).not.toContain(secret));
    assertSealed();

    const { account: restarted } = accountCore({ root, vault });
    expect(await restarted.load()).toBe(true);
    expect(restarted.profile).toEqual(before);
    // Loading brings the profile back but does not verify the login, so require() fails until
    // ensure() has asked the service.
    expect(() => restarted.require()).toThrow('login_verification_required');
    await restarted.session.ensure();
    expect(restarted.require()).toBe(restarted.profile);

    expect(await restarted.forget()).toBe('status');
    expect(existsSync(join(root, 'service.json'))).toBe(false);
    // service.json is gone by now, so the device id found here stands in another file below the
    // root.
    expect(contents(root)).toContain(before.deviceId);
    assertSealed();
  });

  test('as somebody else keeps what the first account had set up', async () => {
    const { account } = await signedIn();
    await account.update((profile) => ({ ...profile, feishu, agent: '/usr/bin/openclaw', paused: false }));
    const first = account.profile!;

    service.control.visitAs({ id: 'second' });
    await account.connect(service.address, service.control.newKey(), 'official');
    expect(account.profile).toMatchObject({ accountId: 'second', agent: '', integrationFence: true });
    expect(account.profile!.feishu).toBeUndefined();
    expect(account.profile!.deviceId).not.toBe(first.deviceId);

    service.control.visitAs({ id: first.accountId! });
    const key = service.control.newKey();
    await account.connect(service.address, key, 'official');
    // The first account gets its whole setup back, device id included. Just two things differ: the
    // key is the new one, and paused has gone from false to true.
    expect(account.profile).toEqual({ ...first, key, paused: true });
  });

  test('leaves the old account alone when its setup cannot be kept', async () => {
    const { root, account } = await signedIn();
    const first = account.profile!;
    // A folder under the name of a file makes keeping the setup fail on the real file system,
    // without a mock.
    mkdirSync(join(accountFolder(root, first), 'local-connection.json'), { recursive: true });
    service.control.visitAs({ id: 'second' });
    await expect(account.connect(service.address, service.control.newKey(), 'official')).rejects.toThrow();
    // The epoch stood at 1 after the first connect, and a connect that fails must not raise it.
    expect([account.profile, account.epoch]).toEqual([first, 1]);
  });

  // An empty address means the running service. A key of 31 characters is too short, and a line
  // break or a letter outside ASCII is refused even in a longer one. The last key has an
  // acceptable form, but the service never issued it.
  test.each([
    ['not an address', 'k'.repeat(32), 'service_url_must_be_https_origin'],
    ['', 'k'.repeat(31), 'invalid_api_key'],
    ['', `${'k'.repeat(32)}\nx`, 'invalid_api_key'],
    ['', `${'k'.repeat(32)}ü`, 'invalid_api_key'],
    ['', 'k'.repeat(32), 'invalid_api_key'],
  ])('refuses %j with key %j', async (address, key, code) => {
    const { account, events } = accountCore();
    await expect(account.connect(address || service.address, key)).rejects.toThrow(code);
    expect(account.profile).toBeNull();
    // The reserved operation has to be given back after a failure as well.
    expect(events.at(-1)).toBe('release connect');
  });

  test('refuses a service that does not tell what it is', async () => {
    // The status is 200 and the body is valid JSON, so the refusal has to come from looking at the
    // content.
    service.control.fail({ path: '/api/v1/capabilities', fault: { status: 200, body: 'null' } });
    const connecting = accountCore().account.connect(service.address, service.control.newKey());
    await expect(connecting).rejects.toThrow('unsupported_service_version');
  });
});

describe('patches', () => {
  test('each see the one before, and keep what they leave alone', async () => {
    const { account } = await signedIn();
    await account.update((profile) => ({ ...profile, runtimes: { one: { runtime: 'codex' } } }));
    const { runtimes } = account.profile!;
    // An async patch hands back a promise instead of a profile, and the cast gets it past the type
    // check. The update is refused for that reason, so the patch's own 'too late' error is not
    // what the caller sees.
    const failing = account.update((async () => {
      throw new Error('too late');
    }) as never);
    // Both start before either is awaited. The second must be given the result of the first to
    // reach 'ab'; working from the profile at the time of the call, it would store just 'b'.
    const both = [
      account.update((profile) => ({ ...profile, agent: 'a' })),
      account.update((profile) => ({ ...profile, agent: `${profile.agent}b` })),
    ];
    await expect(failing).rejects.toThrow('invalid_configuration_update');
    await Promise.all(both);
    expect(account.profile!.agent).toBe('ab');
    // Compared by identity: parts that a patch leaves alone stay the same object.
    expect(account.profile!.runtimes).toBe(runtimes);
    expect(account.profile).toBe(account.profile);
  });

  test('that cannot be stored change nothing', async () => {
    const { root, vault, account } = await signedIn();
    const before = [account.profile, readFileSync(join(root, 'service.json'), 'utf8')];
    const pause = (profile: ProfileView) => ({ ...profile, paused: true });

    vault.unlocked = false;
    await expect(account.update(pause)).rejects.toThrow(/_unavailable$/);
    vault.unlocked = true;
    // The guard passes once and throws on its second run, so an update has to ask it again after
    // the first check. As the file is compared below, that second run must come before anything is
    // stored.
    let checks = 0;
    const guard = () => {
      if (++checks === 2) throw new Error('stale');
    };
    await expect(account.update(pause, guard)).rejects.toThrow('stale');
    expect([account.profile, readFileSync(join(root, 'service.json'), 'utf8')]).toEqual(before);
    // A plain update still works after the two failures, so a failed one does not block those that
    // follow.
    await account.update(pause);
    expect(account.profile!.paused).toBe(true);
  });

  test('for one account never reach the next', async () => {
    const { vault, account } = await signedIn();
    const { seal } = vault;
    let late: Promise<void> | undefined;
    vault.seal = (text) => {
      // The text to be sealed names the second account while the connect is still under way. An
      // update started at this moment belongs to the first account and must be refused, or its
      // agent would land in the second profile. The ??= starts it just once, however often seal
      // runs.
      if (text.includes('"accountId":"second"')) late ??= account.update((profile) => ({ ...profile, agent: 'first' }));
      return seal(text);
    };
    service.control.visitAs({ id: 'second' });
    await account.connect(service.address, service.control.newKey(), 'official');
    await expect(late).rejects.toThrow('selected_service_or_space_changed');
    expect(account.profile).toMatchObject({ accountId: 'second', agent: '' });
  });

  test('need an account', async () => {
    const { account } = accountCore();
    // No account fails with the same code as a changed one, since there is no owner to compare
    // with.
    await expect(account.update((profile) => profile)).rejects.toThrow('selected_service_or_space_changed');
  });
});

describe('a profile from before account ids', () => {
  async function legacy() {
    const core = accountCore();
    const key = service.control.newKey();
    const profile = {
      baseURL: service.address,
      key,
      spaceId: 'local',
      mode: 'official',
      deviceId: 'device-1',
    } as const;
    await core.files.persist(profile);
    // The folder is derived from the profile, which has no account id yet. Once the id is known
    // the same function gives another folder, and bridge.json has to move there.
    const folder = accountFolder(core.root, profile);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'bridge.json'), '{}');
    await core.account.load();
    return { ...core, profile, folder };
  }

  test('gets its id and keeps its files, without another login', async () => {
    const { root, vault, account, profile, folder } = await legacy();
    await account.update((latest) => latest);
    // Read right before verifying, to show that gaining an id leaves the revision as it was and so
    // counts as the same login.
    const { revision } = account.session.state;
    await account.session.ensure(account.profile);
    expect(account.session.state).toEqual({ connected: true, rejected: false, revision });
    expect(account.profile!.accountId).toBe('1001');
    expect(existsSync(folder)).toBe(false);
    expect(existsSync(join(accountFolder(root, account.profile!), 'bridge.json'))).toBe(true);

    const { account: restarted } = accountCore({ root, vault });
    await restarted.load();
    // The id was written to disk too, because this core has loaded the profile without asking the
    // service.
    expect(restarted.profile).toEqual({ ...profile, accountId: '1001' });
  });

  test('keeps its setup when the same key connects again', async () => {
    const { account, profile } = await legacy();
    await account.connect(service.address, profile.key, 'official');
    // The stored profile has no id to compare, yet the same key must lead back to it: device-1
    // stays and no new device id is made.
    expect(account.profile).toMatchObject({ accountId: '1001', deviceId: 'device-1' });
  });
});

test('a login that leads to another account is rejected, once', async () => {
  const { root, vault } = await signedIn();
  const { account, events } = accountCore({ root, vault });
  await account.load();
  // Taken before the rejection, because the account replaces its signal when a login is rejected.
  // The old one must be aborted and the new one must not be.
  const { signal } = account;
  service.control.changeAccount({ user: { id: 'somebody-else' } });
  await expect(Promise.all([account.session.ensure(), account.session.ensure()])).rejects.toThrow(
    'account_identity_changed',
  );
  // Two checks at the same time must invalidate the login once, not once each.
  expect(events.filter((event) => event === 'invalidated')).toHaveLength(1);
  expect([signal.aborted, account.signal.aborted, account.epoch]).toEqual([true, false, 0]);
  expect(() => account.require()).toThrow('login_required');
});

test('a self-hosted profile is set aside where none may be loaded', async () => {
  const { root, vault, account } = accountCore();
  await account.connect(service.address, service.control.newKey());
  expect(account.profile!.integrationFence).toBe(false);
  const stored = readFileSync(join(root, 'service.json'), 'utf8');
  const { account: packaged, events } = accountCore({ root, vault, allowSelf: false });
  // Loading reports success although no profile results: the file could be read and was set aside
  // on purpose.
  expect(await packaged.load()).toBe(true);
  expect([packaged.profile, events]).toEqual([null, ['loaded nothing']]);
  expect(readFileSync(join(root, 'service.json.self.backup'), 'utf8')).toBe(stored);
  // The backup is a copy, so the stored file stays where it was with the same text.
  expect(readFileSync(join(root, 'service.json'), 'utf8')).toBe(stored);
});

describe('a profile that cannot be read', () => {
  // Signs in with one core, locks the vault and lets a second core try to load the same files. The
  // owner comes from the first core, to compare with what recovery brings back.
  async function locked() {
    const { root, vault, account } = await signedIn();
    vault.unlocked = false;
    const core = accountCore({ root, vault });
    expect(await core.account.load()).toBe(false);
    return { ...core, owner: account.profile! };
  }

  test('holds everything up until it can', async () => {
    const { account, vault, owner, events } = await locked();
    const code =
      process.platform === 'linux' ? 'linux_secret_store_unavailable' : 'secure_storage_temporarily_unavailable';
    expect(account.error).toBe(code);
    // A stored profile that can't be read yet also blocks a new login, which could otherwise
    // replace it while it may still be recovered.
    await expect(account.connect(service.address, 'k'.repeat(32))).rejects.toThrow(code);
    expect(await account.recover()).toEqual({ ready: false });
    vault.unlocked = true;
    expect(await Promise.all([account.recover(), account.recover({ action: 'read' })])).toEqual([
      { ready: true },
      { ready: true },
    ]);
    expect([account.profile, account.error, account.epoch]).toEqual([owner, '', 2]);
    // One reservation is from the failed recovery above and one from the two simultaneous calls,
    // which share a single read.
    expect(events.filter((event) => event === 'reserve recover')).toHaveLength(2);
    expect(await account.recover()).toEqual({ ready: true });
    await expect(account.recover({ action: 'other' as never })).rejects.toThrow('invalid_credential_recovery_action');
  });

  test.runIf(process.platform === 'linux')(
    'is read again for a keyring that starts or is unlocked, once each',
    async () => {
      const { account, vault, owner, events } = await locked();
      const reads = () => events.filter((event) => event === 'reserve recover').length;
      const asked = account.recover();
      // This read may have started it.
      await account.keyringChanged('started');
      await asked;
      // The signal arrived while the first read was still running and must not cause another.
      expect(reads()).toBe(1);
      await account.keyringChanged('started');
      await account.keyringChanged('started');
      // Two more signals of the same kind add one read between them, from 1 to 2. The vault is
      // still locked, so there is no profile yet.
      expect([reads(), account.profile]).toEqual([2, null]);

      vault.unlocked = true;
      await Promise.all([account.keyringChanged('unlocked'), account.recover()]);
      // An unlocked keyring earns one further read, and the recovery asked for at the same time
      // joins it instead of making a fourth.
      expect([reads(), account.profile]).toEqual([3, owner]);
    },
  );

  test('is left alone when no keyring can help', async () => {
    const { account, vault, root, events } = await locked();
    vault.unlocked = true;
    // Damaged content can't be mended by unlocking anything, so once a recovery has found this, a
    // keyring signal must not start another read.
    writeFileSync(join(root, 'service.json'), '{');
    await account.recover();
    // Copied, because the events array grows in place and would otherwise be compared with itself.
    const before = [...events];
    await account.keyringChanged('unlocked');
    expect(events).toEqual(before);
  });

  test.each(['lost', 'invalid'])('can be removed when it is %s, and its account connects again', async (fault) => {
    const { account, vault, root, owner } = await locked();
    // In the first case the file is intact but its key is gone; in the other the file itself is
    // damaged. Each has its own error code, and signing out must work in both although no profile
    // was loaded.
    if (fault === 'lost') vault.loseKey();
    else writeFileSync(join(root, 'service.json'), '{');
    vault.unlocked = true;
    await account.recover();
    expect(account.error).toBe(`local_credentials_${fault}`);
    await account.forget();
    expect(existsSync(join(root, 'service.json'))).toBe(false);
    await account.connect(service.address, service.control.newKey(), 'official');
    expect(account.profile!.accountId).toBe(owner.accountId);
  });
});

describe('signing out', () => {
  test('says so when the stored profile cannot be removed, and can be repeated', async () => {
    const { root, account } = accountCore();
    // A folder in the place of the file makes both reading and removing it fail.
    mkdirSync(join(root, 'service.json'));
    expect(await account.load()).toBe(false);
    expect(account.error).toBe('local_credentials_unreadable');
    await expect(account.forget()).rejects.toThrow('local_credentials_clear_failed');
    rmdirSync(join(root, 'service.json'));
    // With the obstacle gone there is nothing left to remove. That counts as success and clears
    // the error.
    expect(await account.forget()).toBe('status');
    expect(account.error).toBe('');
  });

  test('refuses everything else meanwhile, and starts the scheduler afterwards', async () => {
    const { account, events } = await signedIn();
    // Deliberately not awaited, so that the calls below meet the sign-out while it is still
    // running.
    const leaving = account.forget();
    await expect(account.forget()).rejects.toThrow('connection_operation_in_progress');
    await expect(account.update((profile) => profile)).rejects.toThrow('connection_operation_in_progress');
    expect(() => account.require()).toThrow('connection_operation_in_progress');
    await leaving;
    expect([account.clearing, account.cleanup, account.profile]).toEqual([false, null, null]);
    expect(() => account.require()).toThrow('service_not_connected');
    // The scheduler must start after the release, not while the sign-out still holds its
    // reservation.
    expect(events.slice(-2)).toEqual(['release erase', 'start scheduler']);
  });

  test('with a reset keeps the device and nothing of its setup', async () => {
    const { account } = await signedIn();
    await account.update((profile) => ({ ...profile, feishu, agent: '/usr/bin/openclaw', onboardingComplete: true }));
    const { deviceId, accountId } = account.profile!;
    await account.forget(true);
    await account.connect(service.address, service.control.newKey(), 'official');
    // The device and account ids are the old ones, while agent is empty again and
    // onboardingComplete has gone back from true to false.
    expect(account.profile).toMatchObject({
      deviceId,
      accountId,
      agent: '',
      onboardingComplete: false,
      localReset: true,
    });
    expect(account.profile!.feishu).toBeUndefined();
  });

  // The two hooks lie on either side of the point where the reset is stored. Stopping in drain
  // leaves the profile untouched, while stopping in reset finds it already marked.
  test.each([
    ['before the fence', 'drain', 'as it was'],
    ['behind the fence', 'reset', 'reset'],
  ] as const)('with a reset that stops %s leaves the account %s', async (_, step, expected) => {
    const { root, vault, account } = await signedIn();
    await account.update((profile) => ({ ...profile, feishu }));
    const before = account.profile!;
    const interrupted = accountCore({
      root,
      vault,
      lifecycle: { [step]: () => Promise.reject(new Error('power cut')) },
    });
    await interrupted.account.load();
    await expect(interrupted.account.forget(true)).rejects.toThrow('power cut');

    const { account: restarted } = accountCore({ root, vault });
    await restarted.load();
    // The key survives in both cases, so the account can still be loaded and the sign-out asked
    // for again.
    expect(restarted.profile!.key).toBe(before.key);
    if (expected === 'as it was') expect(restarted.profile).toEqual(before);
    else expect(restarted.profile).toMatchObject({ localReset: true, integration: { installed: false } });
    // Repeating the reset completes it from either state.
    await restarted.forget(true);
    expect(existsSync(join(root, 'service.json'))).toBe(false);
  });
});

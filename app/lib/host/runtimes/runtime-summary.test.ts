/*
 * Checks `createRuntimeSummary` against real files in a temporary folder, with the clock, the
 * wiring, the program check and the confirmation replaced by switches. `begin` writes one
 * installation and returns helpers that flip those switches. `row` then reads the summary anew and
 * gives its only row, so each test changes a file or a switch and compares the next row with the
 * one before.
 */
import { chmodSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { Failure } from '../../contracts/failure.js';
import type { RuntimeManifest } from '../../contracts/profile.js';
import { sha256 } from '../../domain/facts.js';
import { sessionFile } from './protocol/connection.js';
import { writePrivate } from './protocol/private-files.js';
import { createRuntimeSummary } from './runtime-summary.js';

/** An installation with three conversations in terminals and one in Claude Desktop. */
async function begin() {
  const root = temporaryFolder();
  const identity = { runtime: 'claude-code', instanceId: sha256('a'), installationId: sha256('b'), profile: 'default' };
  const configFile = join(root, 'connection.json');
  const config = { version: 1, ...identity, service: 's', space: 's', socket: '/s', root };
  await writePrivate(configFile, config);
  await writePrivate(join(root, 'plugin/cli'), '');
  const record = (id: string, host: string, change: object = {}) => ({
    context: { ...identity, conversationRef: id, sessionRef: id, host },
    observed: 1,
    installationId: identity.installationId,
    ...change,
  });
  for (const id of ['one', 'two', 'three']) await writePrivate(sessionFile({ root }, id), record(id, 'cli'));
  // Neither of these two may be counted: 'four' is marked as deleted, and 'five' carries the id of
  // another installation.
  await writePrivate(sessionFile({ root }, 'four'), record('four', 'cli', { deleted: true }));
  await writePrivate(sessionFile({ root }, 'five'), record('five', 'cli', { installationId: sha256('c') }));
  await writePrivate(join(root, 'desktop-sessions', `${sha256('d')}.json`), record('d', 'desktop'));

  const manifest: RuntimeManifest = { ...identity, root, configFile, installed: true, version: '2.1.3' };
  let now = 0;
  let busy = false;
  let wired = true;
  let served = true;
  const summary = createRuntimeSummary({
    now: () => now,
    installedVersion: async () => '0.1.10',
    isWired: async () => wired,
    isServed: async () => served,
    // It rejects in both cases. The code decides: with `runtime_busy` the desktop conversation
    // counts as reachable, with the other one it doesn't.
    async confirm() {
      throw new Failure(busy ? 'runtime_busy' : 'original_session_unavailable');
    },
  });
  return {
    root,
    configFile,
    config,
    record,
    // The clock stands still unless a test moves it, so whatever depends on time in the session
    // files changes only here.
    pass: (time: number) => (now += time),
    openDesktop: () => (busy = true),
    loseHooks: () => (wired = false),
    // Wiring is restored first, so that the error which follows can come from `isServed` alone.
    loseProgram: () => ((wired = true), (served = false)),
    row: async (change: object = {}) => (await summary({ one: { ...manifest, ...change } }))[0]!,
  };
}

test('counts the conversations that may receive', async () => {
  const { row, openDesktop, loseHooks, loseProgram } = await begin();
  expect(await row()).toMatchObject({ hosts: { cli: 3 }, sessions: 3, connectionCount: 1, ready: true, error: '' });
  openDesktop();
  // All four conversations stay in `hosts`, but with terminals switched off only the one of the
  // desktop may receive: `sessions` falls from 3 to 1.
  const connections = { cli: { enabled: false }, desktop: { enabled: true, verified: true } };
  expect(await row({ connections })).toMatchObject({ hosts: { cli: 3, desktop: 1 }, sessions: 1, connectionCount: 2 });
  expect(await row({ enabled: false })).toMatchObject({ enabled: false, ready: false });
  for (const lose of [loseHooks, loseProgram]) {
    lose();
    expect(await row()).toMatchObject({ ready: false, error: 'runtime_connection_setup_required' });
  }
});

test('sees what has changed, and trusts no file that others could write', async () => {
  const { root, row, record, pass } = await begin();
  await row();
  await writePrivate(sessionFile({ root }, 'six'), record('six', 'cli'));
  expect(await row()).toMatchObject({ sessions: 4 });
  // Anybody may write the file now, so its record must drop out: 4 sessions become 3, and the row
  // stays ready without an error.
  chmodSync(sessionFile({ root }, 'six'), 0o666);
  pass(30_000);
  expect(await row()).toMatchObject({ ready: true, sessions: 3, error: '' });
});

test('tells the last delivery, and an installation that is no longer ours', async () => {
  const { root, row, configFile, config } = await begin();
  const reference = sha256('reference');
  await writePrivate(join(root, 'last-execution.json'), { reference });
  await writePrivate(join(root, 'executions', `${reference}.json`), { phase: 'waiting_user', error: '', turn_id: 't' });
  expect(await row()).toMatchObject({ execution: { reference, phase: 'waiting_user', turn_associated: true } });

  // The file is valid, but its installation id differs from the manifest's, which is enough to
  // refuse the whole installation.
  await writePrivate(configFile, { ...config, installationId: sha256('other') });
  expect(await row()).toMatchObject({ error: 'runtime_identity_unavailable', ready: false });
  await writePrivate(configFile, config);
  // With a release directory Codex is asked through its own `servesAccount` instead of `isWired`,
  // which would answer true here. The empty hooks file lacks the command 'run'.
  const shared = { runtime: 'codex', pluginReleaseDirectory: '/releases', home: root, hookCommand: 'run' };
  writeFileSync(join(root, 'hooks.json'), '{}');
  expect(await row(shared)).toMatchObject({ error: 'runtime_connection_setup_required' });
  // The configuration matches again, so this error comes from the missing entry file of the
  // plugin.
  rmSync(join(root, 'plugin/cli'));
  expect(await row()).toMatchObject({ error: 'runtime_identity_unavailable' });
});

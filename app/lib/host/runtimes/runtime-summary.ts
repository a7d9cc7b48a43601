/*
 * Builds one status row for each installed runtime of an account by reading its private files
 * afresh. `runtimeSummary` starts `rowOf` for all manifests at once. Each of them counts
 * conversations through `count`, asks whether the runtime is still set up, and adds the last
 * delivery. Failures of these checks end up in the row as an error code or a default, so that one
 * broken installation doesn't hide the others. Calls that arrive while the same runtimes are being
 * read share that reading.
 */
import { join } from 'node:path';
import type { LatestExecution, RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { Manifest, ProfileView } from '../../contracts/profile.js';
import type { ExecutionRecord, SessionRecord } from '../../contracts/runtimes/installation.js';
import type { Now } from '../../contracts/time.js';
import type { WorkContext } from '../../data-contracts/index.js';
import { isHex } from '../../domain/ids.js';
import { connectionAllows, connectionRows } from '../../domain/runtimes/agent-connections.js';
import { nativeAgent } from './agents.js';
import { createReachableSessions } from './conversations/reachable-sessions.js';
import { createSessionFiles } from './conversations/session-files.js';
import { readConfig } from './protocol/connection.js';
import { executionFile } from './protocol/executions.js';
import { readPrivate } from './protocol/private-files.js';
import { isRegularFile, pluginFolder } from './setup/plugin-version.js';

interface Dependencies {
  now: Now;
  /** The version of the live plugin, '' when it can't be read. */
  installedVersion(manifest: Manifest): Promise<string>;
  /** Whether the runtime's own settings still lead to the installation. */
  isWired(manifest: Manifest): Promise<boolean>;
  /** Whether the runtime's program is there, in a version that our plugin knows, and what runs our scripts. */
  isServed(manifest: Manifest): Promise<boolean>;
  /** Resolves when the conversation can be reached, for those that live only as long as their application. */
  confirm(manifest: Manifest, context: WorkContext): Promise<unknown>;
}

type Runtimes = ProfileView['runtimes'];

/** Tells how the account's installations are. */
export function createRuntimeSummary({ now, installedVersion, isWired, isServed, confirm }: Dependencies) {
  const sessionsIn = createSessionFiles(now);
  const reachable = createReachableSessions();
  // The reading under way, if there is one. Finished rows aren't kept, so a later call sees what
  // has changed on disk.
  let running: { runtimes: Runtimes; rows: Promise<RuntimeRow[]> } | undefined;

  /** How many conversations of each kind are there, and how many of them may receive. */
  async function count(manifest: Manifest, counted: { hosts: Record<string, number>; sessions: number }) {
    const { runtime, root = '', configFile = '', instanceId, installationId } = manifest;
    const config = await readConfig(configFile);
    const own = config.instanceId === instanceId && config.installationId === installationId;
    const { entry = '', isHosted } = nativeAgent(runtime) ?? {};
    // This comes before anything is added: a folder that now belongs to another installation, or
    // has lost its plugin, must show no conversations at all.
    if (!own || !(await isRegularFile(join(pluginFolder(manifest), entry))))
      throw new Failure('runtime_identity_unavailable');

    const add = (host: string) => {
      counted.hosts[host] = (counted.hosts[host] ?? 0) + 1;
      // `hosts` counts a conversation even where its connection is switched off, `sessions`
      // doesn't. With 3 in a disabled cli and 1 in an enabled desktop, `hosts` is { cli: 3,
      // desktop: 1 } and `sessions` is 1. A manifest without connections restricts nothing.
      if (!manifest.connections || connectionAllows(manifest, host)) counted.sessions++;
    };
    // The folder may still hold records that an earlier installation left or that were marked as
    // deleted.
    const current = (record: SessionRecord) => record.installationId === installationId && !record.deleted;
    const sessions = (await sessionsIn(join(root, 'sessions'))).filter(current);
    const ask = ({ context }: SessionRecord) => confirm(manifest, context);
    // A hosted runtime's conversations end with its application, so a record alone proves nothing
    // and `confirm` is asked. For other runtimes the record is enough.
    for (const { context } of isHosted ? await reachable(sessions, ask) : sessions) add(context.host);
    // Only where terminals and the application keep them apart.
    for (const _session of await reachable(await sessionsIn(join(root, 'desktop-sessions')), ask)) add('desktop');
  }

  async function rowOf(manifest: Manifest): Promise<RuntimeRow> {
    const {
      runtime,
      instanceId = '',
      profile,
      installed = false,
      version = '',
      host = 'cli',
      launchCommand,
    } = manifest;
    // `count` fills this object instead of returning one, so the row has valid, possibly partial,
    // counts even when `count` throws.
    const counted = { hosts: {} as Record<string, number>, sessions: 0 };
    let error = '';
    try {
      await count(manifest, counted);
    } catch {
      // Any failure in `count` gets this code, including files that can't be read.
      error = 'runtime_identity_unavailable';
    }
    const { servesAccount } = nativeAgent(runtime) ?? {};
    // The two fallbacks are opposite: a failing `servesAccount` means not configured, a failing
    // `isWired` means configured.
    const configured =
      servesAccount && manifest.pluginReleaseDirectory
        ? servesAccount(manifest).catch(() => false)
        : // Settings that can't be read may be those that the runtime writes just now.
          isWired(manifest).catch(() => true);
    // `isServed` isn't asked when the wiring is already gone. If the question itself fails, the
    // program is taken to be there, so a passing problem doesn't demand a new setup.
    const usable = (await configured) && (await isServed(manifest).catch(() => true));
    // An identity error stays, as it is the more basic one.
    if (!error && !usable) error = 'runtime_connection_setup_required';
    // A manifest that doesn't mention `enabled` counts as switched on.
    const enabled = manifest.enabled !== false;
    return {
      execution: await lastExecution(manifest),
      runtime: runtime as RuntimeRow['runtime'],
      instanceId,
      profile,
      installed,
      version,
      host,
      enabled,
      pluginVersion: await installedVersion(manifest).catch(() => ''),
      ...counted,
      connectionCount: connectionRows(manifest, { hosts: counted.hosts, error }).length,
      ready: enabled && counted.sessions > 0 && !error,
      error,
      ...(launchCommand !== undefined && { launchCommand }),
    };
  }

  return function runtimeSummary(runtimes: Runtimes): Promise<RuntimeRow[]> {
    // Compared by identity: an equal but new object starts its own reading, since the manifests in
    // it may differ. Checking `running` first matters because `runtimes` itself may be undefined.
    if (running && running.runtimes === runtimes) return running.rows;
    const reading = { runtimes, rows: Promise.all(Object.values(runtimes ?? {}).map(rowOf)) };
    running = reading;
    const forget = () => {
      // A slow older reading may finish after a newer one has started, and must not clear that
      // one.
      if (running === reading) running = undefined;
    };
    // Passing `forget` for both outcomes keeps a failed reading from being shared later, and keeps
    // this side branch from ending as an unhandled rejection. The caller still gets the original
    // promise.
    reading.rows.then(forget, forget);
    return reading.rows;
  };
}

async function lastExecution({ root = '' }: Manifest): Promise<LatestExecution | undefined> {
  try {
    const { reference } = await readPrivate<{ reference: string }>(join(root, 'last-execution.json'));
    // The reference becomes part of a file name next. Demanding 64 hex digits keeps separators and
    // dots out of that path.
    if (!isHex(reference, 64)) return undefined;
    const record = await readPrivate<ExecutionRecord>(executionFile(root, reference));
    const { phase, error, queue_accepted, resumed, started, finished, turn_id } = record;
    // Nothing here looks at artifacts or replies, so the row says so whatever the phase is.
    const unverified = { artifact_status: 'not_verified', reply_status: 'not_verified' } as const;
    const turn_associated = Boolean(turn_id);
    return { reference, phase, error, queue_accepted, resumed, turn_associated, started, finished, ...unverified };
  } catch {
    // No delivery yet, a broken record and an unreadable one look the same: the row just has no
    // execution.
    return undefined;
  }
}

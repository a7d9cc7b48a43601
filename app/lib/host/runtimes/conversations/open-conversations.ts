import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Manifest } from '../../../contracts/profile.js';
import type { ConnectionKind } from '../../../contracts/runtimes/connections.js';
import type { NativeContext, SessionRecord } from '../../../contracts/runtimes/installation.js';
import { unlessMissing } from '../../files.js';
import { sessionsFolder } from '../protocol/connection.js';
import { readPrivate } from '../protocol/private-files.js';

/** Resolves when the conversation can take a message now. */
type CheckRuntime = (manifest: Manifest, context: NativeContext) => Promise<unknown>;

const listed = 50;
const together = 64;

/** The conversations of a connection that can take a message now. */
export const createOpenConversations = (checkRuntime: CheckRuntime) =>
  async function openConversations(manifest: Manifest, kind: ConnectionKind) {
    const folder = sessionsFolder(manifest.root ?? '', manifest.runtime, kind);
    const names = ((await unlessMissing(readdir(folder))) ?? []).filter((name) => /^[0-9a-f]{64}\.json$/.test(name));
    const found: { id: string; label: string; context: NativeContext }[] = [];
    while (names.length > 0) {
      const reading = names.splice(0, together).map((name) => readPrivate<SessionRecord>(join(folder, name)));
      for (const read of await Promise.allSettled(reading)) {
        if (read.status === 'rejected') continue;
        const { context, installationId, deleted, closed, cwd } = read.value;
        const own = context?.host === kind && installationId === manifest.installationId && !deleted && !closed;
        const open =
          own &&
          (await checkRuntime(manifest, context).then(
            () => true,
            () => false,
          ));
        if (!open) continue;
        const id = context.conversationRef;
        found.push({ id, label: [cwd && basename(cwd), id].filter(Boolean).join(' · '), context });
        if (found.length === listed) return found;
      }
    }
    return found;
  };

/*
 * Takes an account's folder back to its first setup. It clears the history, moves configuration
 * files to "recovery", removes the plugin's connection if it belongs to this installation, writes
 * fresh settings and finally deletes the saved credentials. Clearing the history is also offered
 * on its own. Files that aren't named here, such as the device identity, stay in place.
 */
import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProfileView } from '../../contracts/profile.js';
import { accountFolder, accountStatePath } from '../../domain/account/account-scope.js';
import { freshConnection } from '../../domain/account/setup-reset-view.js';
import { parseJSON } from '../../domain/json.js';
import { atomicJSON, readIfPresent, unlessMissing } from '../files.js';
import { sourceStateFile } from '../sources/source-state.js';

interface Dependencies {
  root: () => string;
  openClawDirectory: () => string;
  /** Hides everything that was received from the user's view. */
  clearHistoryView: (profile: ProfileView) => Promise<void>;
  /** Hides this device's events in the stores. */
  clearStoredHistory: (statePath: string, deviceId: string) => Promise<void> | void;
}

export function createSetupReset({ root, openClawDirectory, clearHistoryView, clearStoredHistory }: Dependencies) {
  async function clearLocalHistoryFiles(profile: ProfileView): Promise<void> {
    await clearHistoryView(profile);
    await clearStoredHistory(accountStatePath(root(), profile), profile.deviceId);
  }

  /** Makes the account's folder that of a first setup. What was configured goes to its "recovery" folder. */
  async function resetLocalFiles(profile: ProfileView): Promise<void> {
    const folder = accountFolder(root(), profile);
    const recovery = join(folder, 'recovery');
    // Also creates the account's folder if there is none, which the later write and listing rely
    // on. Only the owner may enter.
    await mkdir(recovery, { recursive: true, mode: 0o700 });
    await clearLocalHistoryFiles(profile);

    const references = (provider: 'feishu' | 'lark' | 'gitlab') =>
      sourceStateFile(root(), profile, 'reference', provider);
    // Pairs of present path and name in recovery. The source states get fixed names there,
    // whatever sourceStateFile calls them.
    const moves: [from: string, name: string][] = [
      ...['agent-rules.json', 'agent-rules.json.backup', 'agent-rules.json.tmp', 'bridge.json'].map(
        (name): [string, string] => [join(folder, name), name],
      ),
      [sourceStateFile(root(), profile), 'feishu-state.json'],
      [references('feishu'), 'feishu-references.json'],
      [references('lark'), 'lark-references.json'],
      [references('gitlab'), 'gitlab-references.json'],
    ];
    for (const [from, name] of moves) {
      // A rename would silently replace a file of the same name, so a taken name gets a random
      // suffix. lstat also counts a link whose target is gone. A source that doesn't exist is
      // passed over.
      const taken = await unlessMissing(lstat(join(recovery, name)));
      await unlessMissing(rename(from, join(recovery, taken ? `${name}.${randomUUID()}` : name)));
    }

    await removePluginConnection(profile.integration?.installationId);
    // Written before the credentials are deleted: it marks the account as reset, and restoring
    // ignores saved credentials under that mark. A reset cut short in between therefore doesn't
    // bring them back.
    await atomicJSON(join(folder, 'local-connection.json'), { version: 1, ...freshConnection(profile) });
    for (const name of await readdir(folder)) {
      // The dot keeps the match to copies of this very file, such as "saved-connection.json.x".
      if (name === 'saved-connection.json' || name.startsWith('saved-connection.json.')) await rm(join(folder, name));
    }
  }

  /** Other installations may share the plugin's folder; their connection stays. */
  async function removePluginConnection(installationId: string | undefined): Promise<void> {
    const file = join(openClawDirectory(), 'connection.json');
    const text = await readIfPresent(file);
    if (text === null) return;
    // A half-written one is nobody's.
    if (installationId && parseJSON(text)?.installationId === installationId) await rm(file);
  }

  return { clearLocalHistoryFiles, resetLocalFiles };
}

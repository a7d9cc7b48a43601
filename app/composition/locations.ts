/*
 * Builds the paths of the data folder, the plugin and the Bridge as functions that look at `app`,
 * the profile and the disk when called. Nothing is cached, so a caller that keeps a result across
 * a change of account or data folder holds the old path.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ProfileView } from '../lib/contracts/profile.js';
import { accountFolder, accountStatePath } from '../lib/domain/account/account-scope.js';
import type { ShellApp } from '../shell/shell.js';

/** Where everything lies. Each path is made anew, so that another account or data folder counts at once. */
export function createLocations(
  app: Pick<ShellApp, 'dataFolder' | 'packaged' | 'resourcesFolder' | 'applicationFolder'>,
  testData: string | undefined,
  profile: () => ProfileView | null,
) {
  const root = () => app.dataFolder;
  // Null while there is no profile; `diagnosticRoot` then falls back to a folder beside the
  // accounts.
  const folder = () => {
    const owner = profile();
    return owner && accountFolder(root(), owner);
  };

  // With `/data` as root the answer is `/data/integrations/tavirn-origin` or
  // `/data-openclaw/integrations/tavirn-origin`. An existing copy, or its `.previous` sibling,
  // keeps the first in use, and so does test data in an unpackaged run.
  function openClawDirectory() {
    const plugin = join('integrations', 'tavirn-origin');
    const inside = join(root(), plugin);
    const shared = app.packaged || !testData;
    return shared && !existsSync(inside) && !existsSync(`${inside}.previous`)
      ? join(`${root()}-openclaw`, plugin)
      : inside;
  }

  return {
    root,
    preferencesFile: () => join(root(), 'preferences.json'),
    socketFile: () => join(root(), 'agent.sock'),
    statusFile: () => join(root(), 'official-service-status.json'),
    openClawDirectory,
    statePath: (owner: ProfileView) => accountStatePath(root(), owner),
    /** The activity log lies below it. */
    diagnosticRoot: () => folder() ?? join(root(), 'device-diagnostics'),
    bridgeBinary: () =>
      app.packaged ? join(app.resourcesFolder, 'bridge') : join(app.applicationFolder, 'bin', 'bridge'),
  };
}

export type Locations = ReturnType<typeof createLocations>;

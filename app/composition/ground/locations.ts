import { join } from 'node:path';
import { Failure } from '../../lib/contracts/failure.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import { accountFolder, accountStatePath, historyPartition } from '../../lib/domain/account/account-scope.js';
import { openClawPluginDirectory } from '../../lib/host/openclaw/setup/plugin-sources.js';
import { signalDatabaseFile } from '../../lib/repositories/reception/signal-inbox.js';
import type { ShellApp } from '../../shell/shell.js';

/** Where everything lies. Each path is made anew, so that another account or data folder counts at once. */
export function createLocations(
  app: Pick<ShellApp, 'dataFolder' | 'packaged' | 'resourcesFolder' | 'applicationFolder' | 'unpackedFolder'>,
  testData: string | undefined,
  profile: () => ProfileView | null,
) {
  const root = () => app.dataFolder;
  const folder = () => {
    const owner = profile();
    return owner && accountFolder(root(), owner);
  };

  /** Beside the data folder, so that OpenClaw needn't look inside; a test's lies in its own. */
  const openClawDirectory = () =>
    openClawPluginDirectory(root(), app.packaged || !testData ? `${root()}-openclaw` : undefined);

  return {
    root,
    preferencesFile: () => join(root(), 'preferences.json'),
    socketFile: () => join(root(), 'agent.sock'),
    statusFile: () => join(root(), 'official-service-status.json'),
    openClawDirectory,
    /** The release of the plugin that the application brings along. */
    pluginSource: () => join(app.unpackedFolder, 'dist/integrations/openclaw'),
    pluginCache: () => join(root(), 'plugin-cache'),
    /** The programs that agents run on their side lie below it. */
    scripts: () => join(app.unpackedFolder, 'dist'),
    /** All accounts of this desktop. */
    spaces: () => join(root(), 'spaces'),
    /** What the Bridge is told. Its journals and the account's stores lie beside it. */
    bridgeFile() {
      const account = folder();
      if (!account) throw new Failure('service_not_connected');
      return join(account, 'bridge.json');
    },
    /** Through it the Bridge reaches the conversations of native runtimes. */
    runtimeDriver: () => join(app.packaged ? app.resourcesFolder : app.applicationFolder, 'dist/lib/runtime-driver.js'),
    statePath: (owner: ProfileView) => accountStatePath(root(), owner),
    rulesFile: (owner: ProfileView) => join(accountFolder(root(), owner), 'agent-rules.json'),
    signalFile: (owner: ProfileView) => signalDatabaseFile(accountFolder(root(), owner), historyPartition(owner)),
    /** The activity log lies below it. */
    diagnosticRoot: () => folder() ?? join(root(), 'device-diagnostics'),
    bridgeBinary: () =>
      app.packaged ? join(app.resourcesFolder, 'bridge') : join(app.applicationFolder, 'bin', 'bridge'),
  };
}

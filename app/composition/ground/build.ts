import { resolve } from 'node:path';
import { serviceOrigin } from '../../lib/domain/account/service-address.js';
import { isLoopback } from '../../lib/domain/loopback.js';
import { internalFeatures, product } from '../../lib/domain/product.js';
import type { ApplicationMetadata } from '../../lib/host/application-files.js';
import type { ShellApp } from '../../shell/shell.js';
import type { Surroundings } from './surroundings.js';

/** Names the application to the system: its login item, desktop entries and notifications. */
export const applicationIdentifier = 'app.tavirn.Tavirn';

/** What this build allows. Packaged builds take nothing of it from the environment, but for the QA build's data folder. */
export function readBuild(
  { packaged }: Pick<ShellApp, 'packaged'>,
  metadata: ApplicationMetadata,
  { args, environment }: Surroundings,
) {
  const testData = environment.TAVIRN_DESKTOP_TEST_DATA && resolve(environment.TAVIRN_DESKTOP_TEST_DATA);
  const localQA =
    packaged && args.includes('--native-agent-qa') && Boolean(testData) && metadata.tavirnDistribution === 'qa';
  const development = environment.TAVIRN_DESKTOP_DEV === '1';
  const local = (name: string) => (packaged ? '' : (environment[name] ?? ''));
  return {
    testData,
    localQA,
    showServiceConfiguration: localQA || internalFeatures(packaged, environment),
    manageLoginItem: packaged && !testData,
    /** Another service than the official one, for development and tests. */
    officialURL: local('TAVIRN_OFFICIAL_URL')
      ? serviceOrigin(local('TAVIRN_OFFICIAL_URL'), development)
      : (metadata.tavirnOfficialURL ?? product.officialURL),
    developmentURL: local('TAVIRN_DESKTOP_DEV_URL'),
    helpOrigin: local('TAVIRN_HELP_ORIGIN'),
    /** Where the platforms are played, on this computer. */
    platforms: loopback(local('TAVIRN_PLATFORMS')),
    pluginRegistry: local('TAVIRN_PLUGIN_REGISTRY') || metadata.tavirnPluginRegistry,
    validateOrigin: (address: unknown) => serviceOrigin(address, localQA || development),
  };
}

const loopback = (address: string) =>
  URL.canParse(address) && isLoopback(new URL(address).hostname) ? address.replace(/\/$/, '') : '';

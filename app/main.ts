import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { applicationIdentifier } from './composition/build.js';
import { scriptModeVariable } from './composition/environments.js';
import { codeOf, Failure, systemCode } from './lib/contracts/failure.js';
import { supportsVersion } from './lib/domain/version.js';
import { readApplicationMetadata } from './lib/host/application-files.js';
import { createLinuxShell } from './shell/linux-shell.js';
import { createUpdater } from './shell/platform/updater.js';

if (process.platform !== 'linux') {
  console.error('Tavirn has a window on Linux only, so far.');
  process.exit(1);
}

// This file runs from dist/, beside package.json.
const applicationFolder = dirname(dirname(fileURLToPath(import.meta.url)));
const { version, tavirnDistribution } = readApplicationMetadata(applicationFolder);
const packaged = tavirnDistribution !== undefined;
const resourcesFolder = packaged ? join(applicationFolder, 'resources') : applicationFolder;

const shell = createLinuxShell({
  place: {
    packaged,
    applicationFolder,
    resourcesFolder,
    unpackedFolder: applicationFolder,
    executable: process.env.APPIMAGE ?? process.execPath,
    scriptModeVariable,
  },
  identifier: applicationIdentifier,
  helperFile: join(applicationFolder, 'dist/gjs/main.js'),
  updater: (kind, { startAgainAfterExit, quit }) =>
    createUpdater({
      kind,
      installed: kind === 'appimage' ? process.env.APPIMAGE! : applicationFolder,
      version,
      settingsFile: join(resourcesFolder, 'app-update.yml'),
      supportsVersion,
      fetch: globalThis.fetch,
      startAgainAfterExit,
      quit,
    }),
});

try {
  // The window's helper starts meanwhile.
  const { createApplication } = await import('./application.js');
  const application = createApplication(shell);
  await application.start();
  if (process.env.TAVIRN_SIGN_IN === '1') {
    await application.signIn().catch((error: unknown) => console.error(`Tavirn can't sign in: ${codeOf(error)}`));
  }
} catch (error) {
  const expected = error instanceof Failure || systemCode(error) !== undefined;
  console.error("Tavirn can't start:", expected ? codeOf(error) : error);
  shell.app.exit(1);
}

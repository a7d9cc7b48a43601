import { createApplication } from '../../app/application.js';
import type { Surroundings } from '../../app/composition/ground/surroundings.js';
import { createScriptedShell } from './scripted-shell.js';
import { testVault } from './vault.js';

/* The whole application in a process of its own. Its parent is the user: it asks by name and gets the answers back. */

export interface ApplicationTask {
  folders: { dataFolder: string; applicationFolder: string };
  surroundings: Surroundings;
  vaultKey: string;
}

process.once('message', ({ folders, surroundings, vaultKey }: ApplicationTask) => {
  const shell = createScriptedShell({ ...folders, vault: testVault(Buffer.from(vaultKey, 'hex')) });
  void createApplication(shell.shell, surroundings)
    .start()
    .then(() => {
      process.on('message', ([name, ...args]: [string, ...unknown[]]) => {
        void shell.ask(`tavirn:${name}`, ...args).then(
          (answer) => process.send!({ answer }),
          (error: Error) => process.send!({ error: error.message }),
        );
      });
      process.send!('started');
    });
});

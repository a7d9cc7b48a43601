import { fork } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { createApplication } from '../../app/application.js';
import type { RequestName } from '../../app/window-bridge/requests.js';
import type { Surroundings } from '../../app/composition/ground/surroundings.js';
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import type { Profile } from '../../app/lib/contracts/profile.js';
import { createSecureStorage, openJSON, sealJSON, type SecureEnvelope } from '../../app/lib/host/secure-storage.js';
import type { LocalService } from '../../service/server.js';
import type { ApplicationTask } from './application-process.js';
import { builtProgram } from './programs.js';
import { createScriptedShell, type ScriptedShellOptions } from './scripted-shell.js';
import { temporaryFolder } from './temporary.js';

const repository = join(import.meta.dirname, '../..');

/** What the application reads of its build, made from the sources of this moment. */
async function makeApplicationFolder(): Promise<string> {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'dist'));
  symlinkSync(join(repository, 'node_modules'), join(folder, 'node_modules'));
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version: '1.0.0', type: 'module' }));
  writeFileSync(join(folder, 'dist/bridge-script.js'), '');
  cpSync(join(repository, 'app/integrations'), join(folder, 'dist/integrations'), { recursive: true });
  writeFileSync(
    join(folder, 'dist/storage-worker.js'),
    await builtProgram('app/lib/repositories/storage/upgrade/worker.ts'),
  );
  return folder;
}

const surroundings = (
  service: LocalService,
  home: string,
  platform: NodeJS.Platform,
  args: string[],
  environment: NodeJS.ProcessEnv = {},
): Surroundings => ({
  platform,
  architecture: 'x64',
  args,
  environment: {
    TAVIRN_OFFICIAL_URL: service.address,
    TAVIRN_PLATFORMS: `${service.address}/platforms`,
    TAVIRN_DESKTOP_DEV: '1',
    TAVIRN_INTERNAL_CONFIGURATION: '1',
    // No test may meet an agent that really works here.
    TAVIRN_AGENT_HOME: home,
    TAVIRN_AGENT_PATH: '/usr/bin:/bin',
    ...environment,
  },
  home,
  inTerminal: false,
});

export interface ApplicationOptions extends Partial<ScriptedShellOptions> {
  service: LocalService;
  args?: string[];
  /** On top of what leads to the service. */
  environment?: NodeJS.ProcessEnv;
}

/** The whole application on a scripted shell, signed in to nothing yet. It quits with the test. */
export async function startApplication({ service, args = [], environment = {}, ...options }: ApplicationOptions) {
  const { dataFolder = temporaryFolder(), macOS, applicationFolder = await makeApplicationFolder() } = options;
  const shell = createScriptedShell({ ...options, dataFolder, applicationFolder });
  const application = createApplication(
    shell.shell,
    surroundings(service, dataFolder, macOS ? 'darwin' : 'linux', args, environment),
  );
  await application.start();

  const quit = () => {
    shell.shell.app.quit();
    return shell.ended;
  };
  onTestFinished(async () => {
    service.control.release();
    await quit();
  });

  const user = {
    dataFolder,
    quit,
    /** What the window's page asks through. */
    get tavirn() {
      return shell.window.tavirn;
    },
    /** Once the service has said whether the stored login holds. */
    async status() {
      const read = async () => (await shell.window.tavirn.status()) as FullStatus;
      let status = await read();
      while (status.loginChecking) status = await new Promise((next) => setTimeout(() => next(read()), 20));
      return status;
    },
    /** As the user does it in the browser. Gives the page on which the browser ends. */
    async signIn(): Promise<string> {
      await shell.window.tavirn.official();
      const page = await fetch(shell.done.openedAddresses.at(-1)!);
      expect(page.status).toBe(200);
      return page.text();
    },
  };
  // With its getters, since there may be no window yet, or a new one later.
  return Object.defineProperties(shell, Object.getOwnPropertyDescriptors(user)) as typeof shell & typeof user;
}

export type RunningApplication = Awaited<ReturnType<typeof startApplication>>;

type Stored = Pick<RunningApplication, 'dataFolder' | 'vault'>;
const profileFile = ({ dataFolder }: Stored) => join(dataFolder, 'service.json');

export async function readStoredProfile(from: Stored): Promise<Profile> {
  const envelope = JSON.parse(readFileSync(profileFile(from), 'utf8')) as SecureEnvelope;
  return (await openJSON(createSecureStorage(from.vault), envelope)).value as Profile;
}

/** Sets up what no request of the window can do yet. Only while no application runs on these files. */
export async function changeStoredProfile(of: Stored, change: Partial<Profile>): Promise<void> {
  const profile = { ...(await readStoredProfile(of)), ...change };
  writeFileSync(profileFile(of), JSON.stringify(await sealJSON(createSecureStorage(of.vault), 2, profile)));
}

/** The same in a process of its own, on files that are there already. */
export async function startApplicationProcess(
  service: LocalService,
  dataFolder: string,
  vaultKey: Buffer,
  environment?: NodeJS.ProcessEnv,
) {
  const child = fork(join(import.meta.dirname, 'application-process.ts'), {
    execArgv: ['--import', 'tsx'],
    env: { ...process.env, ...environment },
  });
  const ended = once(child, 'exit');
  const stop = async () => {
    child.kill('SIGKILL');
    await ended;
  };
  onTestFinished(stop);
  const folders = { dataFolder, applicationFolder: await makeApplicationFolder() };
  const task: ApplicationTask = {
    folders,
    surroundings: surroundings(service, dataFolder, 'linux', [], environment),
    vaultKey: vaultKey.toString('hex'),
  };
  child.send(task);
  await once(child, 'message');
  return {
    ...folders,
    pid: child.pid!,
    /** Without a warning, as a power cut does. */
    stop,
    /** As the window's page asks. */
    async ask(request: RequestName, ...args: unknown[]): Promise<any> {
      const heard = once(child, 'message');
      child.send([request, ...args]);
      return (await heard)[0];
    },
  };
}

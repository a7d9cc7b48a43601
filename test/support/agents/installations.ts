/*
 * Puts an agent into temporary folders, builds the application's own setup for it and hands both
 * to `prepare`, which adds the options, an `install` function and the desktop's listening end.
 * Nothing is wired yet when one of the exported functions returns: the test calls `install` itself
 * and may change options for that call. The manifest it brings back is kept in a variable that the
 * listener reads too, so proofs of tool calls can be checked once an install has succeeded.
 */
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Manifest } from '../../../app/lib/contracts/profile.js';
import type { NativeAgent } from '../../../app/lib/host/runtimes/agent.js';
import { deepSeekHarness } from '../../../app/lib/host/runtimes/deepseek-harness/agent.js';
import { openCode as openCodeAgent } from '../../../app/lib/host/runtimes/opencode/agent.js';
import { createAgentCommands } from '../../../app/lib/host/runtimes/runtime-host.js';
import { createClaudeSetup } from '../../../app/lib/host/runtimes/claude-code/setup.js';
import { createCodexSetup } from '../../../app/lib/host/runtimes/codex/setup.js';
import { createHermesSetup } from '../../../app/lib/host/runtimes/hermes/setup.js';
import type { InstallerOptions } from '../../../app/lib/host/runtimes/setup/installation.js';
import { placeRuntimePrograms } from '../programs.js';
import { temporaryFolder } from '../temporary.js';
import { installClaude, installCodex, installDsh, installHermes, installOpenCode } from './agents.js';
import { listenAsDesktop } from './plugin-desktop.js';

/* Agents that can be set up for an account, each with the desktop's end of its plugin. */

type Agent = Pick<InstallerOptions, 'binary' | 'home'> & { version?: string };

async function prepare(setUp: (options: InstallerOptions) => Promise<Manifest>, { version = '', ...agent }: Agent) {
  const data = temporaryFolder();
  // Shared by `install` and the listener, which asks for it anew at each tool call. A second
  // install replaces it for later calls; one that fails leaves the former manifest in place.
  let manifest: Manifest | undefined;
  const options: InstallerOptions = {
    directory: join(data, 'spaces', 'a'.repeat(64)),
    managedSpaces: join(data, 'spaces'),
    service: 'https://service.example',
    space: 'space',
    socket: join(data, 'agent.sock'),
    node: process.execPath,
    // Answers with the given version without starting the binary. `version` is taken out of
    // `agent` above, so the spread below brings just the binary and the home.
    runVersion: () => version,
    ...agent,
  };
  return {
    data,
    options,
    // A change holds for this call alone: `options` stays as it was, so a later `install()` starts
    // from the first values again.
    install: async (change: Partial<InstallerOptions> = {}): Promise<Manifest> =>
      (manifest = await setUp({ ...options, ...change })),
    ...(await listenAsDesktop(options.socket, () => manifest)),
  };
}

/** The programs that an application brings along. */
async function shippedPrograms(): Promise<string> {
  const application = temporaryFolder();
  await placeRuntimePrograms(application);
  return join(application, 'dist');
}

export async function claudeInstallation() {
  const home = temporaryFolder();
  const [claude, scripts] = await Promise.all([installClaude({ home }), shippedPrograms()]);
  // The same home that `installClaude` was given, so that agent and setup work on one user's
  // files.
  const setup = createClaudeSetup({ userHome: home, scripts });
  return { home, claude, setup, ...(await prepare(setup.install, { binary: claude.launcher, version: '2.1.3' })) };
}

export async function codexInstallation() {
  const [codex, scripts] = await Promise.all([installCodex(), shippedPrograms()]);
  // Just PATH is handed on, read anew when asked for; other variables of the test process are not
  // passed along here.
  const run = createAgentCommands(() => ({ PATH: process.env.PATH }), 'CODEX_HOME');
  const commands: string[] = [];
  const setUp = createCodexSetup({
    userHome: temporaryFolder(),
    shipped: () => join(scripts, 'integrations/local-runtime-origin'),
    run(binary, args, ...others) {
      // Noted before it runs, so a command that fails is in the list too. Joining loses the
      // borders between arguments: `['a', 'b c']` and `['a b', 'c']` both become `a b c`.
      commands.push(args.join(' '));
      return run(binary, args, ...others);
    },
  });
  /** `commands` is what Codex was asked to do. */
  return { codex, commands, ...(await prepare(setUp, { binary: codex.launcher, home: codex.state })) };
}

/** The plugin as it lies among the sources. */
export const hermesPlugin = join(import.meta.dirname, '../../../app/lib/host/runtimes/hermes/plugin');

export async function hermesInstallation() {
  const hermes = await installHermes();
  const { launcher: binary, state: home } = hermes;
  const run = createAgentCommands(() => process.env, 'HERMES_HOME');
  // The setup gets the plugin straight from the sources, so no programs have to be placed first.
  const setUp = createHermesSetup({ run, shipped: () => hermesPlugin });
  return { hermes, home, ...(await prepare(setUp, { binary, home, version: '1.4.2' })) };
}

const setupIn = (userHome: string, scripts: string, agent: NativeAgent) =>
  agent.createSetup({
    userHome,
    scripts: () => scripts,
    environment: () => process.env,
    // Gives a new signal each time and keeps no controller, so nothing can abort it: for the
    // setup, the end never comes.
    ended: () => new AbortController().signal,
  });

export async function dshInstallation() {
  const home = temporaryFolder();
  const [dsh, scripts] = await Promise.all([installDsh({ home }), shippedPrograms()]);
  // Node's own program is given as the binary, where Claude, Codex and Hermes have a launcher.
  const agent = { binary: process.execPath, home: dsh.state, version: '0.2.3-alpha.2' };
  const { install, isWired } = setupIn(home, scripts, deepSeekHarness);
  return { dsh, isWired: (manifest: Manifest) => isWired!(manifest, ''), ...(await prepare(install, agent)) };
}

export async function openCodeInstallation() {
  const home = temporaryFolder();
  const [openCode, scripts] = await Promise.all([installOpenCode({ home }), shippedPrograms()]);
  const agent = { binary: process.execPath, home: openCode.state, version: '2.4.2' };
  return { openCode, ...(await prepare(setupIn(home, scripts, openCodeAgent).install, agent)) };
}

/** What of a folder others may read or change. */
export const openToOthers = (folder: string): string[] =>
  ['', ...readdirSync(folder, { recursive: true, encoding: 'utf8' })].filter(
    (name) => statSync(join(folder, name)).mode & 0o077,
  );

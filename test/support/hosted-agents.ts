/*
 * Gives tests the two hosted agents, dsh and OpenCode, either as programs to start or as a runtime
 * that is set up for an account. For the first, an agent is bundled once, written to a temporary
 * file and wrapped so that what it starts is closed when the test finishes. For the second, the
 * runtime programs are placed, the set-up for the chosen runtime runs, and the manifest goes to a
 * socket on which the test plays the desktop.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import { createHostedSetup } from '../../app/lib/host/runtimes/hosted-setup.js';
import type { Manifest } from '../../app/lib/host/runtimes/installation.js';
import { createDsh } from '../../service/agents/dsh/index.js';
import { createOpenCode } from '../../service/agents/opencode/index.js';
import { listenAsDesktop } from './plugin-desktop.js';
import { placeRuntimePrograms } from './runtime-programs.js';
import { temporaryFolder } from './temporary.js';

const programs = new Map<string, Promise<Uint8Array>>();

/** Built once, from the sources of this moment. */
async function buildProgram(name: string): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, '../../service/agents', name, 'main.ts')],
    ...{ bundle: true, platform: 'node', format: 'esm', write: false },
  });
  return outputFiles[0]!.contents;
}

/**
 * The build is shared, but each call writes its own copy. Nothing is awaited between the look into
 * the map and the entry, so two calls for one name can't both build.
 */
async function place(name: string): Promise<string> {
  const built = programs.get(name) ?? buildProgram(name);
  programs.set(name, built);
  const file = join(temporaryFolder(), `${name}.mjs`);
  writeFileSync(file, await built);
  return file;
}

interface Options {
  /**
   * Required, since no temporary folder is made up for it here.
   */
  home: string;
  service?: string;
}

/** Whatever it starts ends with the test. */
function closing<Args extends unknown[], Started extends { close(): Promise<void> }>(
  start: (...args: Args) => Promise<Started>,
) {
  return async (...args: Args) => {
    const started = await start(...args);
    // Registered only once the start has succeeded; a start that rejects leaves nothing here to
    // close.
    onTestFinished(started.close);
    return started;
  };
}

export async function installDsh({ home, service = 'http://127.0.0.1:9' }: Options) {
  const dsh = await createDsh({ home, program: await place('dsh'), service });
  // The wrapped `start` has to come after the spread, or the plain one would win.
  return { ...dsh, start: closing(dsh.start) };
}

export async function installOpenCode({ home, service = 'http://127.0.0.1:9' }: Options) {
  const openCode = await createOpenCode({ home, program: await place('opencode'), service });
  return { ...openCode, start: closing(openCode.start) };
}

/** A runtime of this home that is set up for an account, and the desktop's end of its plugin. */
export async function hostedInstallation(runtime: 'deepseek-harness' | 'opencode', home: string, version: string) {
  const application = temporaryFolder();
  await placeRuntimePrograms(application);
  const setup = createHostedSetup({ userHome: home, scripts: () => join(application, 'dist') });
  // Decides both the installer and the folder: "opencode" takes `installOpenCode` with
  // `.config/opencode` below the home, "deepseek-harness" takes `installDeepSeek` with `.dsh`.
  const isDsh = runtime === 'deepseek-harness';
  const data = temporaryFolder();
  const socket = join(data, 'agent.sock');
  const manifest: Manifest = await (isDsh ? setup.installDeepSeek : setup.installOpenCode)({
    ...{ directory: join(data, 'spaces', 'a'.repeat(64)), service: 'https://service.example', space: 'space', socket },
    ...{ binary: process.execPath, node: process.execPath, home: join(home, isDsh ? '.dsh' : '.config/opencode') },
    runVersion: () => version,
  });
  return { manifest, ...(await listenAsDesktop(socket, () => manifest)) };
}

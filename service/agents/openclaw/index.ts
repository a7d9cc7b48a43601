import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { change } from '../files.js';
import { quoted, writeLauncher } from '../launcher.js';
import { end, ownEnvironment } from '../processes.js';
import type { AgentOptions } from '../reference.js';
import { obligingAgent, type Scenario } from '../script.js';
import type { Fault } from './command-line.js';
import type { Chat, Conversation, Run } from './conversations.js';
import { callGateway } from './gateway.js';
import { environmentOf, files, type Release } from './state.js';

export type { Chat, Conversation, Fault, Release, Run };

interface Options extends AgentOptions {
  release?: Release;
}

/** An OpenClaw to develop and test against: a launcher for the search path, and a gateway that the caller runs. */
export async function createOpenClaw({ home, program, service, release = '2026.9.6' }: Options) {
  const bin = join(home, 'bin');
  const launcher = join(bin, 'openclaw');
  const state = join(home, '.openclaw');
  const places = files(state);
  let gateway: ChildProcess | undefined;
  let environment: Record<string, string> = {};

  const setScript = (script: Scenario[]) => atomicJSON(places.script, script);

  async function setRelease(next: Release) {
    environment = environmentOf(state, next, service);
    const told = Object.entries(environment).map(([name, value]) => `${name}=${quoted(value)}`);
    // The program is the launcher's child, as with many launchers: ending the one doesn't end the other.
    const command = [...told, quoted(process.execPath), quoted(program), '"$@"'].join(' ');
    // The shells that read the former one read it to its end.
    await writeLauncher(`${launcher}.new`, `${command}\nexit $?`);
    await rename(`${launcher}.new`, launcher);
  }

  await setRelease(release);
  if (!existsSync(places.script)) await setScript(obligingAgent);

  async function start() {
    gateway = spawn(process.execPath, [program, 'gateway', 'run'], {
      env: { ...ownEnvironment(), HOME: home, ...environment },
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    const ended = once(gateway, 'exit').then(() => Promise.reject(new Error('OpenClaw did not start.')));
    await Promise.race([once(gateway, 'message'), ended]);
    ended.catch(() => {});
  }

  return {
    home,
    launcher,
    /** For the search path. */
    bin,
    state,
    configuration: places.configuration,
    start,
    stop: () => end(gateway),
    /** As after an update of the program. Takes effect with the next command, and in the gateway with its next start. */
    setRelease,
    setScript,
    /** Lets the next commands fail. */
    fail: (...faults: Fault[]) => change<Fault[]>(places.faults, (planned = []) => [...planned, ...faults]),
    /** The conversation of this name, a new one if there is none. */
    async open(chat: Chat): Promise<string> {
      const { sessionId } = (await callGateway(state, 'sessions.open', chat)) as Conversation;
      return sessionId;
    },
    /** Resolves when the agent is done, with what it did. */
    async say(sessionId: string, message: string): Promise<Run> {
      await callGateway(state, 'agent', { sessionId, message, expectFinal: true });
      return (await transcript(sessionId)).at(-1)!;
    },
    transcript,
  };

  async function transcript(sessionId: string): Promise<Run[]> {
    const conversation = (await callGateway(state, 'sessions.get', { sessionId })) as Conversation | null;
    return conversation?.runs ?? [];
  }
}

export type OpenClaw = Awaited<ReturnType<typeof createOpenClaw>>;

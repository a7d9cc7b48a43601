/*
 * Acts as the `codex` command: it starts, runs or describes the app server, keeps the list of tool
 * servers, or holds a conversation in a terminal. The words of the command line choose among
 * these, and anything unknown becomes a conversation. That normally lives in the app server, which
 * is started if need be, and with `--no-daemon` in this process. Results go to standard output,
 * while an error leaves its message on standard error and exit code 1.
 */
import { spawn } from 'node:child_process';
import { connect } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { openCodexControl } from '../../../app/lib/host/runtimes/codex/control.js';
import { createSerialQueue } from '../../../app/lib/domain/serial-queue.js';
import { change, readJSON } from '../files.js';
import { shown, typed } from '../typed.js';
import { runAppServer } from './app-server.js';
import { queueOf } from './queue.js';
import { files, openThread, type ToolServers } from './threads.js';

const version = '0.98.0';
/**
 * The launcher exports it, with a folder in its own home if the caller has set none.
 */
const home = process.env.CODEX_HOME!;
const { socket, toolServers } = files(home);
const args = process.argv.slice(2);
/**
 * Options are left out, so they don't disturb the comparison of commands. In a conversation these
 * words are handed to `typed`.
 */
const words = args.filter((word) => !word.startsWith('-'));

try {
  const output = await answer(words.join(' '));
  if (output) console.log(output);
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}

async function answer(command: string): Promise<string> {
  if (args[0] === '--version') return `codex-cli ${version}`;
  if (command === 'app-server daemon version') return describeDaemon();
  if (command === 'app-server daemon start') return startDaemon();
  // Returns as soon as the server listens. The open server then keeps the process alive.
  if (command === 'app-server daemon run') await runAppServer(home);
  else if (command.startsWith('mcp get ')) return describeServer(args[2]!);
  else if (command.startsWith('mcp add ')) await addServer(args[2]!, args.slice(3));
  else await converse();
  return '';
}

/**
 * A connection that opens is proof enough that the server runs, and nothing is sent over it. The
 * version is that of this program, not one the server reports.
 */
function describeDaemon(): Promise<string> {
  return new Promise((resolve, reject) => {
    const probe = connect(socket, () => {
      probe.destroy();
      resolve(JSON.stringify({ socketPath: socket, appServerVersion: version }));
    }).on('error', ({ code }: NodeJS.ErrnoException) => {
      const reason = code === 'ECONNREFUSED' ? 'Connection refused' : 'No such file or directory';
      reject(new Error(`Error: failed to connect to ${socket}: ${reason}`));
    });
  });
}

async function startDaemon(): Promise<string> {
  const { argv, execPath } = process;
  // Detached, without shared streams and unreferenced, so the server outlives the command that
  // started it.
  spawn(execPath, [argv[1]!, 'app-server', 'daemon', 'run'], { detached: true, stdio: 'ignore' }).unref();
  // Looks up to 200 times with 50 ms between, so it gives up after roughly ten seconds.
  for (let looks = 0; looks < 200; looks++) {
    const running = await describeDaemon().catch(() => '');
    if (running) return running;
    await pause(50);
  }
  throw new Error('Error: the daemon did not start');
}

function describeServer(name: string): string {
  const server = readJSON<ToolServers>(toolServers)?.[name];
  if (!server) throw new Error(`Error: No MCP server named '${name}' found.`);
  return JSON.stringify({ name, enabled: true, transport: { type: 'stdio', ...server } });
}

async function addServer(name: string, given: string[]) {
  // From `--env KEY=1 -- node server.js`, what stands before the `--` gives `{ KEY: '1' }`, as
  // `--env` has no "=" and drops out. What follows gives the command `node` with the argument
  // `server.js`.
  const end = given.indexOf('--');
  const [command, ...rest] = given.slice(end + 1);
  const env = Object.fromEntries(given.slice(0, end).flatMap((word) => (word.includes('=') ? [word.split('=')] : [])));
  // Other servers stay, and one of the same name is replaced.
  await change<ToolServers>(toolServers, (known = {}) => ({
    ...known,
    [name]: { command: command!, args: rest, env },
  }));
}

/** In a terminal, until nobody says more. */
async function converse() {
  const { id, say, end } = args.includes('--no-daemon') ? await holdThread() : await joinAppServer();
  console.log(JSON.stringify({ id }));
  // Reads the next line only after the answer to the last is printed.
  for await (const line of typed(words)) console.log(shown(await say(line)));
  await end();
}

/** The conversation stays there when its terminal is closed. */
async function joinAppServer() {
  await describeDaemon().catch(startDaemon);
  const { call, close } = await openCodexControl(socket);
  const { thread } = await call('thread/start', { cwd: process.cwd(), originator: 'codex-tui' });
  const { id } = thread as { id: string };
  const say = (text: string) => call('reference/say', { threadId: id, input: [{ text }] }, 2 ** 31 - 1);
  return { id, say, end: async () => close() };
}

/**
 * Marks the conversation as held by this process, which makes the app server refuse to resume it.
 * Messages that others leave in the file are fetched every 100 ms and share one queue with the
 * typed ones, so turns don't overlap.
 */
async function holdThread() {
  const { id, say, end } = await openThread(home);
  const held = queueOf(home, id);
  await held.hold();
  const turns = createSerialQueue();
  const sayInTurn = (message: string) => turns.add(() => say(message));
  const look = async () => {
    for (const message of await held.take()) void sayInTurn(message);
  };
  const looks = setInterval(() => void look(), 100);
  return {
    id,
    say: sayInTurn,
    async end() {
      // First no more looks are started, then the turns already queued finish, and only then does
      // the conversation end.
      clearInterval(looks);
      await turns.idle();
      await end();
    },
  };
}

/*
 * Serves conversations to several programs at once over a WebSocket on a local socket, with a
 * request and a reply in JSON for each call. A request goes to a table of methods, which find
 * their thread in a map shared by all connections. Each thread runs its turns one after another in
 * its own queue, while a record of each turn tells readers how far it is. Conversations that are
 * only stored must be resumed before they can take a turn, and those that a terminal holds get
 * their messages through a file instead.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { WebSocketServer, type WebSocket } from 'ws';
import { createSerialQueue } from '../../../app/lib/domain/serial-queue.js';
import type { Turn as Done } from '../script.js';
import { queueOf } from './queue.js';
import { files, isStored, openThread, type Thread } from './threads.js';

interface Turn {
  id: string;
  /**
   * Read it together with `completedAt`: a turn that still waits in the queue says "interrupted"
   * but has no time of completion.
   */
  status: 'inProgress' | 'completed' | 'interrupted' | 'failed';
  /** Seconds. */
  completedAt: number | null;
  items: { type: 'userMessage'; clientId?: string }[];
}

/**
 * Lives as long as the server does. `turns` starts empty even for a resumed conversation, so it
 * lists only what was begun here.
 */
interface OpenThread {
  conversation: Thread;
  originator: string;
  turns: Turn[];
  queue: ReturnType<typeof createSerialQueue>;
  interrupt?(): void;
  /** While its user is asked for a permission. */
  agree?(): void;
}

interface Load {
  cwd?: string;
  resume?: string;
  originator?: string;
  /** Its user thinks before they agree to anything. */
  hesitant?: boolean;
}

interface Start {
  threadId: string;
  input: { text: string }[];
  clientUserMessageId?: string;
}

/** Holds the conversations of most programs, and those that somebody resumes. Runs until it is told to end. */
export async function runAppServer(home: string): Promise<void> {
  const { socket: path } = files(home);
  const threads = new Map<string, OpenThread>();
  let losesAnswer = false;

  async function load({ originator = 'codex_app', hesitant = false, ...options }: Load): Promise<string> {
    // Reads `conversation`, which is declared below, so it works only once the thread is in the
    // map. The turn stands still until somebody calls `agree`, and meanwhile the presence of that
    // function is what `describe` reports as waiting for approval.
    const permission = async () => {
      const thread = openOne(conversation.id);
      await new Promise<void>((done) => (thread.agree = done));
      thread.agree = undefined;
    };
    const conversation = await openThread(home, { ...options, ...(hesitant && { permission }) });
    threads.set(conversation.id, { conversation, originator, turns: [], queue: createSerialQueue() });
    return conversation.id;
  }

  // An open thread is "active" or "idle". One that is merely stored is "notLoaded", without turns
  // or originator, and an id that is neither open nor stored throws.
  function describe(id: string) {
    const thread = threads.get(id);
    if (!thread && !isStored(home, id)) throw new Error(`thread not found: ${id}`);
    const { turns = [], originator, agree } = thread ?? {};
    const active = turns.some(({ completedAt }) => completedAt === null);
    const busy = { type: 'active', activeFlags: agree ? ['waitingOnApproval'] : [] };
    return { id, originator, turns, status: active ? busy : { type: thread ? 'idle' : 'notLoaded' } };
  }

  function openOne(id: string): OpenThread {
    const thread = threads.get(id);
    if (!thread) throw new Error(`thread not found: ${id}`);
    return thread;
  }

  const textOf = ({ input }: Start) => input.map((part) => part.text).join('\n');

  // Returns at once with the turn's record, which goes on changing, and a promise for its outcome.
  // `turn/start` answers with the first, `reference/say` waits for the second.
  function begin({ threadId, clientUserMessageId: clientId, ...message }: Start): { turn: Turn; done: Promise<Done> } {
    const thread = openOne(threadId);
    const turn: Turn = { id: randomUUID(), status: 'interrupted', completedAt: null, items: [] };
    thread.turns.push(turn);
    const end = (status: Turn['status']) => {
      // The first end counts. An interruption sets the time itself, so when the work then fails,
      // "failed" no longer replaces "interrupted".
      if (turn.completedAt === null) Object.assign(turn, { status, completedAt: Date.now() / 1000 });
    };
    const done = thread.queue.add(async () => {
      // Until then it reads as if it had been interrupted.
      await pause(100);
      Object.assign(turn, { status: 'inProgress', items: [{ type: 'userMessage', clientId }] });
      const interruption = new Promise<never>((_, stop) => (thread.interrupt = () => stop(new Error('interrupted'))));
      return thread.conversation.say(textOf({ threadId, ...message }), interruption);
    });
    // Handles the failure too, because after `turn/start` nobody else looks at `done`, and an
    // unhandled rejection would end the whole server.
    done.then(
      () => end('completed'),
      () => end('failed'),
    );
    return { turn, done };
  }

  // A handler may return a value or a promise, and whatever it throws goes back to the client as
  // an error with its message.
  const methods: Record<string, (params: any) => unknown> = {
    initialize: () => ({ userAgent: 'codex' }),
    'reference/stop': ({ abruptly }) => (abruptly ? process.exit(1) : stop()),
    'reference/lose-answer': () => void (losesAnswer = true),
    'reference/agree': ({ threadId }) => openOne(threadId).agree!(),
    /** As a terminal: with what the turn came to. */
    'reference/say': (start: Start) => begin(start).done,
    'thread/start': async (options: Load) => ({ thread: describe(await load(options)) }),
    async 'thread/resume'({ threadId }) {
      // Called only for its error on an unknown id, before anything is loaded.
      describe(threadId);
      if (queueOf(home, threadId).isHeld()) throw new Error(`thread ${threadId} already has an active writer`);
      // Loading an open thread again would replace its entry in the map, and with it the turns and
      // the queue.
      if (!threads.has(threadId)) await load({ resume: threadId });
      return { thread: describe(threadId) };
    },
    'thread/read': ({ threadId }) => ({ thread: describe(threadId) }),
    'turn/start': (start: Start) => ({ turn: { ...begin(start).turn } }),
    'turn/interrupt'({ threadId, turnId }) {
      const thread = openOne(threadId);
      const turn = thread.turns.find(({ id }) => id === turnId)!;
      Object.assign(turn, { status: 'interrupted', completedAt: Date.now() / 1000 });
      thread.interrupt!();
      return {};
    },
    // Leaves the message in the file that a holding terminal empties, so no turn begins here. The
    // id in the reply is new and isn't stored with the message.
    async 'thread/queue/add'(start: Start) {
      await queueOf(home, start.threadId).add(textOf(start));
      return { queuedSubmission: { id: randomUUID() } };
    },
  };

  const server = createServer();
  // Cuts off clients that offer extensions, such as compression, during the handshake. It is added
  // before the WebSocket server adds its own listener, and so runs first.
  server.on('upgrade', ({ headers }, socket) => {
    if (headers['sec-websocket-extensions']) socket.destroy();
  });
  new WebSocketServer({ server }).on('connection', (socket: WebSocket) => {
    // Belongs to one connection: each client has to ask for it in its own `initialize`.
    let experimental = false;
    async function answer(method: string, params: any): Promise<unknown> {
      if (method === 'initialize') experimental = params.capabilities?.experimentalApi === true;
      if (method === 'thread/queue/add' && !experimental)
        throw new Error(`${method} requires experimentalApi capability`);
      return methods[method]!(params);
    }
    socket.on('message', (data: Buffer) => {
      const { id, method, params } = JSON.parse(data.toString('utf8'));
      // Without an id it is a notification, which gets neither handling nor a reply.
      if (id === undefined) return;
      void answer(method, params)
        .then(
          (result) => ({ id, result }),
          (error: Error) => ({ id, error: { code: -32600, message: error.message } }),
        )
        .then((reply) => {
          // By now the turn has begun, so the client loses the connection without learning that
          // its message was taken. This happens once per request to lose an answer.
          if (!losesAnswer || method !== 'turn/start') return socket.send(JSON.stringify(reply));
          losesAnswer = false;
          socket.terminate();
        });
    });
  });
  // Paths of sockets are short, so it lies elsewhere.
  const place = join(dirname(path), 's');
  mkdirSync(dirname(path), { recursive: true });
  // An abrupt stop leaves both behind, and neither listening nor linking works on a path that
  // exists.
  for (const old of [path, place]) rmSync(old, { force: true });
  await new Promise<void>((listening) => server.listen(place, listening));
  // Comes after listening, so whoever connects through the usual path finds a server that answers.
  symlinkSync(place, path);

  // Exits before a reply can be sent, so whoever asks for it sees the connection end instead.
  async function stop() {
    await Promise.all([...threads.values()].map(({ conversation }) => conversation.end()));
    for (const old of [path, place]) rmSync(old, { force: true });
    process.exit();
  }
  process.once('SIGTERM', () => void stop());
}

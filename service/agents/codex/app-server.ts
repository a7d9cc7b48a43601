import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { dirname } from 'node:path';
import { WebSocketServer, type WebSocket } from 'ws';
import { createSerialQueue } from '../../../app/lib/domain/serial-queue.js';
import type { Conversation } from '../conversation.js';
import { files, isStored, openThread } from './threads.js';

interface Turn {
  id: string;
  status: 'inProgress' | 'completed' | 'failed';
}

interface Thread {
  conversation: Conversation;
  turns: Turn[];
  queue: ReturnType<typeof createSerialQueue>;
}

/** Holds the conversations of the desktop application, and those that somebody resumes. Runs until it is told to end. */
export async function runAppServer(home: string): Promise<void> {
  const { socket: path } = files(home);
  const threads = new Map<string, Thread>();

  async function load(id?: string): Promise<Thread> {
    const thread = { conversation: await openThread(home, id), turns: [], queue: createSerialQueue() };
    threads.set(thread.conversation.id, thread);
    return thread;
  }

  function describe(id: string) {
    const thread = threads.get(id);
    if (!thread && !isStored(home, id)) throw new Error(`thread not found: ${id}`);
    const turns = thread?.turns ?? [];
    const active = turns.some(({ status }) => status === 'inProgress');
    return { id, turns, status: { type: thread ? (active ? 'active' : 'idle') : 'notLoaded' } };
  }

  const methods: Record<string, (params: any) => unknown> = {
    initialize: () => ({ userAgent: 'codex' }),
    'reference/stop': ({ abruptly }) => (abruptly ? process.exit(1) : stop()),
    'thread/start': async () => ({ thread: describe((await load()).conversation.id) }),
    async 'thread/resume'({ threadId }) {
      describe(threadId);
      if (!threads.has(threadId)) await load(threadId);
      return { thread: describe(threadId) };
    },
    'thread/read': ({ threadId }) => ({ thread: describe(threadId) }),
    'turn/start'({ threadId, input }) {
      const thread = threads.get(threadId);
      if (!thread) throw new Error(`thread not found: ${threadId}`);
      const turn: Turn = { id: randomUUID(), status: 'inProgress' };
      thread.turns.push(turn);
      const text = (input as { text: string }[]).map((part) => part.text).join('\n');
      void thread.queue
        .add(() => thread.conversation.say(text))
        .then(
          () => (turn.status = 'completed'),
          () => (turn.status = 'failed'),
        );
      return { turn };
    },
  };

  const server = createServer();
  new WebSocketServer({ server }).on('connection', (socket: WebSocket) => {
    socket.on('message', (data: Buffer) => {
      const { id, method, params } = JSON.parse(data.toString('utf8'));
      if (id === undefined) return;
      void (async () => methods[method]!(params))()
        .then(
          (result) => ({ id, result }),
          (error: Error) => ({ id, error: { code: -32600, message: error.message } }),
        )
        .then((answer) => socket.send(JSON.stringify(answer)));
    });
  });
  mkdirSync(dirname(path), { recursive: true });
  rmSync(path, { force: true });
  await new Promise<void>((listening) => server.listen(path, listening));

  async function stop() {
    await Promise.all([...threads.values()].map(({ conversation }) => conversation.end()));
    rmSync(path, { force: true });
    process.exit();
  }
  process.once('SIGTERM', () => void stop());
}

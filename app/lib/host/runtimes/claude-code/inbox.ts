import { createConnection, type Socket } from 'node:net';
import { findOwnSocket } from '../../own-socket.js';

/** Milliseconds. Who is at work reads a moment later, and some systems take a long message only piece by piece. */
const [patience, longest] = [1000, 10_000];

/** Nothing when nobody of this user's listens there. */
function connect(inbox: string, limit: number): Promise<Socket | undefined> {
  const place = findOwnSocket(inbox);
  if (!place) return Promise.resolve(undefined);
  return new Promise((resolve) => {
    const socket = createConnection(place);
    const late = setTimeout(() => socket.destroy(), limit);
    socket.on('connect', () => resolve(socket)).on('error', () => {});
    socket.on('close', () => {
      clearTimeout(late);
      resolve(undefined);
    });
  });
}

/** Whether somebody takes messages there. One who is suspended is "silent", and would read them days later. */
export async function knock(inbox: string): Promise<'open' | 'silent' | undefined> {
  const socket = await connect(inbox, patience);
  if (!socket) return undefined;
  return new Promise((done) => {
    socket.on('end', () => done('open')).on('close', () => done('silent'));
    socket.resume().end();
  });
}

/** False when nobody listens there. Others may have the message: they never answer, and only their hooks tell. */
export async function drop(inbox: string, conversation: string, content: string): Promise<boolean> {
  const socket = await connect(inbox, longest);
  if (!socket) return false;
  // With the id, whoever has another conversation open by now passes over it.
  const line = { type: 'user', session_id: conversation, message: { role: 'user', content } };
  await new Promise<void>((done) => {
    socket.on('close', () => done()).end(`${JSON.stringify(line)}\n`, () => done());
  });
  socket.destroy();
  return true;
}

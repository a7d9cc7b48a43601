import { randomBytes } from 'node:crypto';
import { readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '../../lib/contracts/failure.js';
import type { NativeContext, RuntimeConnectionConfig, Tool } from '../../lib/contracts/runtimes/installation.js';
import { sha256 } from '../../lib/domain/facts.js';
import { unlessMissing } from '../../lib/host/files.js';
import { readPrivate, writePrivate } from './binding.js';

/**
 * A tool server sees what a tool is called with, but not by which conversation; the agent's hook, which runs just
 * before, sees both. It leaves a ticket, and the server takes the one that fits.
 */
interface Ticket {
  context: NativeContext;
  call: string;
  /** The processes above the hook, nearest first. */
  agents: number[];
  /** Milliseconds. */
  issued: number;
}

/** The user may be asked for permission between hook and call. */
const lifetime = 10 * 60_000;

type Root = Pick<RuntimeConnectionConfig, 'root'>;
type Arguments = Record<string, string>;

const folderOf = ({ root }: Root) => join(root, 'tickets');
const callOf = (tool: Tool, args: Arguments) => sha256(JSON.stringify([tool, args]));

export function writeTicket(root: Root, context: NativeContext, tool: Tool, args: Arguments, agents: number[]) {
  const ticket: Ticket = { context, call: callOf(tool, args), agents, issued: Date.now() };
  return writePrivate(join(folderOf(root), `${randomBytes(16).toString('hex')}.json`), ticket);
}

async function readTickets(root: Root): Promise<[file: string, ticket: Ticket][]> {
  const names = (await unlessMissing(readdir(folderOf(root)))) ?? [];
  const files = names.filter((name) => name.endsWith('.json')).map((name) => join(folderOf(root), name));
  const tickets = await Promise.all(files.map((file) => readPrivate<Ticket>(file).catch(() => null)));
  const read = files.flatMap((file, at): [string, Ticket][] => (tickets[at] ? [[file, tickets[at]]] : []));
  const late = read.filter(([, { issued }]) => Math.abs(Date.now() - issued) > lifetime);
  await discard(late);
  return read.filter((entry) => !late.includes(entry));
}

const discard = (tickets: [file: string, ticket: Ticket][]) =>
  Promise.all(tickets.map(([file]) => rm(file, { force: true })));

/** The conversation that makes this call. A guess could send somebody's feedback into another one: rather none. */
export async function takeTicket(root: Root, tool: Tool, args: Arguments, agents: number[]): Promise<NativeContext> {
  const call = callOf(tool, args);
  // Either of hook and server may be started by a helper of the agent.
  const related = (ticket: Ticket) => ticket.agents.includes(agents[0]!) || agents.includes(ticket.agents[0]!);
  const fitting = (await readTickets(root)).filter(([, ticket]) => ticket.call === call && related(ticket));
  const [first, ...others] = fitting;
  if (others.some(([, { context }]) => !isDeepStrictEqual(context, first![1].context))) {
    await discard(fitting);
    throw new Failure('runtime_identity_unavailable');
  }
  for (const [file, { context }] of fitting) {
    const taken = `${file}.taken`;
    if ((await unlessMissing(rename(file, taken).then(() => true))) === null) continue;
    await rm(taken, { force: true });
    return context;
  }
  throw new Failure('runtime_identity_unavailable');
}

/** Calls that were refused leave theirs behind. */
export async function dropTickets(root: Root, conversation: string): Promise<void> {
  const tickets = await readTickets(root);
  await discard(tickets.filter(([, { context }]) => context.conversationRef === conversation));
}

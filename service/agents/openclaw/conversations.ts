/*
 * Keeps the agents' conversations in memory and mirrors each in a JSON file, which is read back
 * when the conversations are created. A message enters through run, which answers a known id with
 * its earlier run and otherwise queues a turn for the session. The turn asks the plugins for
 * additions, follows the script with their tools and saves the outcome. A conversation has to be
 * opened before a message can run in it.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { createSerialQueue, type SerialQueue } from '../../../app/lib/domain/serial-queue.js';
import { readJSON } from '../files.js';
import { followScript, postThrough, type Scenario, type Turn } from '../script.js';
import { readConfiguration } from './configuration.js';
import type { Plugins } from './plugins.js';
import { files, type Host } from './state.js';

/** Who speaks to the agent, and where. */
export interface Chat {
  agent?: string;
  name: string;
  messageChannel?: string;
  agentAccountId?: string;
  requesterSenderId?: string;
  sandboxed?: boolean;
}

export interface Run extends Turn {
  /** The idempotency key. */
  id: string;
  status: 'running' | 'ok' | 'lost';
}

export interface Conversation {
  sessionId: string;
  /**
   * Such as agent:main:design; take reads the agent back as the second part between the colons.
   */
  key: string;
  sender: Omit<Chat, 'agent' | 'name'>;
  runs: Run[];
}

/** The agents' conversations, each with its transcript in a file of its own. */
export function createConversations({ state, host, plugins }: { state: string; host: Host; plugins: Plugins }) {
  const folder = files(state).conversations;
  mkdirSync(folder, { recursive: true });
  const all = new Map<string, Conversation>();
  const turns = new Map<string, SerialQueue>();
  // Holds the promise from the moment a run is queued, not only once it is done, so a repeated id
  // waits for the same run.
  const finished = new Map<string, Promise<Run>>();

  for (const name of readdirSync(folder).filter((entry) => entry.endsWith('.json'))) {
    const conversation = readJSON<Conversation>(join(folder, name))!;
    all.set(conversation.sessionId, conversation);
    for (const run of conversation.runs) {
      // The former gateway ended in the middle of it.
      if (run.status === 'running') run.status = 'lost';
      // After a restart a repeated id still gets its stored run, even a lost one, and nothing runs
      // again.
      finished.set(run.id, Promise.resolve(run));
    }
  }

  const save = (conversation: Conversation) => atomicJSON(join(folder, `${conversation.sessionId}.json`), conversation);

  async function open({ agent = 'main', name, ...sender }: Chat): Promise<Conversation> {
    const key = `agent:${agent}:${name}`;
    const known = [...all.values()].find((conversation) => conversation.key === key);
    if (known) return known;
    const conversation = { sessionId: randomUUID(), key, sender, runs: [] };
    // Entered before the file is written, so another open with the same key finds it meanwhile.
    all.set(conversation.sessionId, conversation);
    await save(conversation);
    return conversation;
  }

  /** The same id never runs twice. */
  function run(sessionId: string, id: string, message: string): Promise<Run> {
    const conversation = all.get(sessionId);
    if (!conversation) throw new Error('session not found');
    const known = finished.get(id);
    if (known) return known;
    if (!turns.has(sessionId)) turns.set(sessionId, createSerialQueue());
    // Turns of one session go one after another, those of different sessions side by side. Nothing
    // is awaited between looking up the id and entering it, so two calls can't both miss it.
    const result = turns.get(sessionId)!.add(() => take(conversation, id, message));
    finished.set(id, result);
    return result;
  }

  async function take(conversation: Conversation, id: string, message: string): Promise<Run> {
    const run: Run = { id, message, added: [], status: 'running', steps: [] };
    conversation.runs.push(run);
    // Saved as running first, so that the next start can tell a turn that was cut off.
    await save(conversation);
    const { sessionId, key, sender } = conversation;
    const context = { sessionId, agentId: key.split(':')[1], ...sender };
    run.added = await additions(context);
    run.steps = await followScript(readJSON<Scenario[]>(files(state).script) ?? [], message, {
      callTool: (name, input) => plugins.callTool(name, input, context),
      post: (reply) => postThrough(host.service, reply),
    });
    run.status = 'ok';
    await save(conversation);
    return run;
  }

  async function additions(context: Record<string, unknown>): Promise<string[]> {
    const answers = await plugins.hook('before_prompt_build', context);
    const { entries = {} } = readConfiguration(state).plugins ?? {};
    const welcome = answers.filter(([id]) => {
      const { allowPromptInjection, allowConversationAccess } = entries[id]?.hooks ?? {};
      // Where the host has the policy, access must be granted outright, while injection must
      // merely not be forbidden. A plugin without hooks settings is thus left out on such a host
      // and heard on others.
      return allowPromptInjection !== false && (!host.conversationPolicy || allowConversationAccess === true);
    });
    return welcome.flatMap(([, given]) => given.map((answer) => answer?.appendSystemContext)).filter(Boolean);
  }

  return { list: () => [...all.values()], open, run };
}

import { join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import type { NativeContext, SessionRecord, Tool } from '../../../contracts/runtimes/installation.js';
import { sha256 } from '../../../domain/facts.js';
import { createSerialQueue } from '../../../domain/serial-queue.js';
import { parametersOf } from '../hosted/tools.js';
import {
  assertMessage,
  assertReference,
  hostedRules,
  readHostedConfig,
  recordedConversation,
  serveHostedRuntime,
  words,
  type HostAction,
  type HostAnswer,
  type HostRequest,
} from '../hosted/transport.js';
import { sessionFile } from '../protocol/connection.js';
import { writePrivate } from '../protocol/private-files.js';
import { callTool, toolArguments } from '../protocol/proofs.js';
import { toolDescription } from '../protocol/tool-words.js';
import {
  enqueueOpenCode,
  messageIdOf,
  messagesOf,
  openCodeOutcome,
  openCodeRoot,
  openCodeVersions,
  type OpenCodeSessions,
} from './sessions.js';

interface ContextEvent {
  tools: Record<string, unknown> | readonly string[];
  sessionID: string;
  system: object[];
}

/** What OpenCode hands its plugins, as far as it is used here. */
interface OpenCodeContext {
  app: { name: string; version: string };
  location: { directory: string };
  session: OpenCodeSessions & { hook(event: 'context', handler: (event: ContextEvent) => Promise<void>): unknown };
  tool: { transform(change: (editor: { add(tool: object): void }) => void): unknown };
}

const tools = [
  {
    name: 'tavirn_origin',
    tool: 'origin',
    purpose:
      'Register an artifact in this original conversation with Tavirn. Use check_connection with the request_id copied from Tavirn when the user tests this conversation.',
  },
  {
    name: 'tavirn_reply',
    tool: 'reply',
    purpose: 'Prepare or confirm a reply to feedback in this original conversation.',
  },
] as const;

const pullRequests =
  'When you create a GitHub pull request here, call tavirn_origin with action bind and its full URL. Honor requests to skip registration. Report verification only when confirmed by the tool.';

/** Called by OpenCode for each project that it opens. Gives what ends it, nothing where it has no effect. */
export async function setupOpenCode(ctx: OpenCodeContext, file: string): Promise<(() => Promise<void>) | undefined> {
  if (ctx.app.name !== 'desktop' || !openCodeVersions.includes(ctx.app.version)) return undefined;
  const config = await readHostedConfig(file, 'opencode');
  const { instanceId, installationId, profile, root } = config;
  const { session: sessions } = ctx;
  const { directory } = ctx.location;
  const hostKey = sha256(directory);
  /** Between a look and an addition nobody else may add. */
  const sends = createSerialQueue();
  /** What was queued and may lie there yet, by reference. */
  const waiting = new Map<string, string>();

  async function dispatch(action: HostAction, { context, reference, message }: HostRequest): Promise<HostAnswer> {
    const record = await recordedConversation(config, context);
    const id = context.conversationRef;
    const session = await openCodeRoot(sessions, id, directory).catch(() => undefined);
    if (record.hostKey !== hostKey || session?.time.created !== record.createdAt) {
      throw new Failure('runtime_identity_changed');
    }
    if (action === 'check') return { status: 'ready' };
    assertReference(reference);
    if (action === 'send') {
      assertMessage(message);
      waiting.set(reference, message);
      return sends.add(() => enqueueOpenCode(sessions, id, reference, message));
    }
    const outcome = openCodeOutcome(await messagesOf(sessions, id), messageIdOf(reference));
    const { busy = 0, idle = 0 } = session!.time;
    if (outcome.status === 'pending' && busy > idle) return outcome;
    const text = waiting.get(reference);
    waiting.delete(reference);
    if (outcome.status !== 'pending') return outcome;
    // Its user has interrupted the work before it: then the queue stands still until something is added.
    return text === undefined ? { status: 'unknown' } : sends.add(() => enqueueOpenCode(sessions, id, reference, text));
  }

  const server = await serveHostedRuntime(config, join(root, `host-${hostKey}.json`), dispatch);

  async function call(tool: Tool, input: unknown, id: string): Promise<string> {
    // Another window may have taken the project over.
    const own =
      words.test(id) &&
      (await server.assertCurrent().then(
        () => true,
        () => false,
      ));
    if (!own) throw new Failure('runtime_identity_unavailable');
    const { time } = await openCodeRoot(sessions, id, directory);
    const args = toolArguments(tool, input);
    const context = {
      runtime: 'opencode',
      instanceId,
      profile,
      host: 'desktop',
      conversationRef: id,
      sessionRef: id,
    } as NativeContext;
    const record: SessionRecord = { context, hostKey, installationId, createdAt: time.created, observed: Date.now() };
    await writePrivate(sessionFile(config, id), record);
    return JSON.stringify(await callTool(config, { context, tool, args }));
  }

  async function addRules({ tools: offered, sessionID, system }: ContextEvent): Promise<void> {
    const has = Array.isArray(offered) ? offered.includes('tavirn_origin') : 'tavirn_origin' in offered;
    const isRoot = has && (await openCodeRoot(sessions, sessionID, directory).catch(() => undefined));
    const text = isRoot && (await hostedRules(config, pullRequests));
    if (text) system.push({ type: 'text', text });
  }

  try {
    await ctx.session.hook('context', addRules);
    await ctx.tool.transform((editor) => {
      for (const { name, tool, purpose } of tools) {
        editor.add({
          name,
          description: toolDescription(tool, purpose),
          input: parametersOf(tool),
          options: { codemode: false },
          execute: async (input: unknown, { sessionID }: { sessionID: string }) => ({
            content: await call(tool, input, sessionID),
          }),
        });
      }
    });
  } catch (error) {
    await server.close();
    throw error;
  }
  return server.close;
}

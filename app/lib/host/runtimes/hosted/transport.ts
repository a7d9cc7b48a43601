import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type {
  NativeContext,
  RuntimeConnectionConfig,
  SessionRecord,
} from '../../../contracts/runtimes/installation.js';
import { isHex } from '../../../domain/ids.js';
import { localRequest, readConfig, sessionFile } from '../protocol/connection.js';
import { readPrivate, writePrivate } from '../protocol/private-files.js';

/**
 * The way into conversations that live inside a running application: a small server in its process, for the desktop
 * alone. Who may ask stands in private files of the installation.
 */

export const words = /^[\w-]{1,128}$/;

const actions = ['check', 'send', 'observe'] as const;
export type HostAction = (typeof actions)[number];

/** From the desktop's driver. Every member may be anything. */
export interface HostRequest {
  context: NativeContext;
  reference: string;
  message: string;
}

export interface HostAnswer {
  status: 'ready' | 'ok' | 'error' | 'pending' | 'unknown';
  error?: string;
}

type Dispatch = (action: HostAction, request: HostRequest) => Promise<HostAnswer>;

const longestRequest = 1_048_576;
const requestLimit = 6000;

const configurationOf = (root: string) => join(root, 'connection.json');

/** What a plugin reads when it is loaded: the file that its installer has written for it. */
export async function readHostedConfig(file: string, runtime: string): Promise<RuntimeConnectionConfig> {
  const config = await readConfig(file);
  if (config.runtime !== runtime || file !== configurationOf(config.root)) {
    throw new Failure('runtime_configuration_invalid');
  }
  return config;
}

export async function serveHostedRuntime(config: RuntimeConnectionConfig, endpointFile: string, dispatch: Dispatch) {
  // Paths of sockets are short.
  const folder = await mkdtemp('/tmp/tavirn-native-');
  const endpoint = join(folder, 'host.sock');

  /** The installation may have moved to another account, and a later process may speak for it. */
  async function assertCurrent(): Promise<void> {
    const current = await readConfig(configurationOf(config.root)).catch(() => undefined);
    const named = await readPrivate<{ socket: string }>(endpointFile).catch(() => undefined);
    const same = (['installationId', 'service', 'space', 'socket'] as const).every(
      (name) => current?.[name] === config[name],
    );
    if (!same || named?.socket !== endpoint) throw new Failure('runtime_instance_unavailable');
  }

  async function answer(action: HostAction, request: IncomingMessage): Promise<HostAnswer> {
    const body = JSON.parse(await bodyOf(request)) as HostRequest & Record<string, unknown>;
    const own =
      body.installationId === config.installationId &&
      body.expectedService === config.service &&
      body.expectedSpace === config.space;
    if (!own) throw new Failure('runtime_instance_unavailable');
    await assertCurrent();
    return dispatch(action, body);
  }

  function handle(request: IncomingMessage, response: ServerResponse) {
    const action = actions.find((name) => request.url === `/${name}`);
    if (request.method !== 'POST' || !action) {
      response.writeHead(404).end();
      return;
    }
    const tell = (status: number, value: object) => {
      if (!request.complete) response.shouldKeepAlive = false;
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
    };
    answer(action, request).then(
      (result) => tell(200, result),
      (error: unknown) => tell(409, { error: safeCode(error) }),
    );
  }

  const options = { requestTimeout: requestLimit, headersTimeout: requestLimit, connectionsCheckingInterval: 1000 };
  const server = createServer(options, handle);

  async function close(): Promise<void> {
    const closed = new Promise((done) => server.close(done));
    server.closeAllConnections();
    await closed;
    await rm(folder, { recursive: true, force: true });
  }

  try {
    await chmod(folder, 0o700);
    await new Promise<void>((listening, failed) => server.once('error', failed).listen(endpoint, listening));
    await writePrivate(endpointFile, { socket: endpoint, installationId: config.installationId });
  } catch (error) {
    await close();
    throw error;
  }
  return { endpoint, assertCurrent, close };
}

async function bodyOf(request: IncomingMessage): Promise<string> {
  let text = '';
  // The refusal still has to reach the desktop, so leaving early must not close the connection.
  const parts = request.setEncoding('utf8').iterator({ destroyOnReturn: false }) as AsyncIterable<string>;
  for await (const part of parts) {
    text += part;
    if (text.length > longestRequest) throw new Failure('runtime_input_too_large');
  }
  return text;
}

/** Other texts may name files. */
function safeCode(error: unknown): string {
  const code = codeOf(error);
  return /^runtime_[a-z_]+$/.test(code) || code === 'original_session_not_found'
    ? code
    : 'runtime_observer_unavailable';
}

/** What the plugin noted when the conversation called a tool. Fails unless it is the one that is asked for. */
export async function recordedConversation(
  config: RuntimeConnectionConfig,
  context: NativeContext | undefined,
): Promise<SessionRecord> {
  const id = context?.conversationRef;
  if (typeof id === 'string' && words.test(id) && context!.sessionRef === id) {
    const record = await readPrivate<SessionRecord>(sessionFile(config, id)).catch(() => undefined);
    const same = record?.installationId === config.installationId && isDeepStrictEqual(record.context, context);
    if (same) return record;
  }
  throw new Failure('runtime_identity_changed');
}

export function assertReference(reference: unknown): void {
  if (!isHex(reference, 64)) throw new Failure('runtime_execution_reference_invalid');
}

export function assertMessage(message: unknown): void {
  if (typeof message !== 'string' || !message.trim()) throw new Failure('runtime_input_invalid');
}

/** The user's rules, '' when there are none or the desktop isn't there. `pullRequests`: what to do with these. */
export async function hostedRules(config: RuntimeConnectionConfig, pullRequests: string): Promise<string> {
  const rules = await localRequest(config, '/runtime/policy', {}, 1000).catch(() => ({}));
  const github = Array.isArray(rules.providers) && rules.providers.includes('github');
  return [rules.text, github && pullRequests].filter(Boolean).join('\n\n');
}

import { randomBytes } from 'node:crypto';
import { rename, rm } from 'node:fs/promises';
import { request } from 'node:http';
import { isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '../../lib/contracts/failure.js';
import type { RuntimeConnectionConfig, RuntimeProof, Tool } from '../../lib/contracts/runtimes/installation.js';
import { sha256 } from '../../lib/domain/facts.js';
import { isHex } from '../../lib/domain/ids.js';
import { parseJSON } from '../../lib/domain/json.js';
import { readPrivate, writePrivate } from './private-files.js';

export { changePrivate, readPrivate, writePrivate } from './private-files.js';

export async function readConfig(file: string): Promise<RuntimeConnectionConfig> {
  const config = await readPrivate<Partial<RuntimeConnectionConfig> | null>(file);
  const texts = [config?.runtime, config?.profile, config?.service, config?.space];
  const valid =
    config?.version === 1 &&
    texts.every((text) => typeof text === 'string') &&
    [config.instanceId, config.installationId].every((id) => isHex(id, 64)) &&
    [config.root, config.socket].every((path) => typeof path === 'string' && isAbsolute(path));
  if (!valid) throw new Failure('runtime_instance_unavailable');
  return config as RuntimeConnectionConfig;
}

/** Claude Desktop's conversations can't be reached as the others are, and lie apart. */
export const sessionsFolder = (root: string, runtime: string, host?: string): string =>
  join(root, runtime === 'claude-code' && host === 'desktop' ? 'desktop-sessions' : 'sessions');

export const sessionFile = ({ root }: Pick<RuntimeConnectionConfig, 'root'>, conversation: string): string =>
  join(root, 'sessions', `${sha256(conversation)}.json`);

export const toolFields: Record<Tool, readonly string[]> = {
  origin: ['action', 'url', 'binding_id', 'title', 'path_prefix', 'request_id'],
  reply: [
    'action',
    'batch_id',
    'operation_key',
    'operation_id',
    'kind',
    'parent_id',
    'native_id',
    'status',
    'summary',
    'verified_url',
    'outcome_kind',
  ],
};

export const toolActions: Record<Tool, readonly string[]> = {
  origin: ['bind', 'disable', 'review', 'check_connection'],
  reply: ['prepare', 'confirm', 'complete', 'review_image', 'review_result'],
};

/** What a call may carry, in a fixed order. Everything else is dropped. */
export function toolArguments(tool: Tool, input: unknown): Record<string, string> {
  const given = (input ?? {}) as Record<string, unknown>;
  const selected = toolFields[tool].filter((name) => Object.hasOwn(given, name)).map((name) => [name, given[name]]);
  const texts = selected.every(([, value]) => typeof value === 'string' && value.length <= 2048);
  if (!texts || !toolActions[tool].includes(given.action as string)) throw new Failure('runtime_invocation_invalid');
  return Object.fromEntries(selected) as Record<string, string>;
}

const longestAnswer = 65_536;

/** Asks the desktop. `limit` is how long it may be silent, in milliseconds. */
export function localRequest(
  config: RuntimeConnectionConfig,
  path: string,
  fields: object = {},
  limit = 45_000,
): Promise<any> {
  const { service: expectedService, space: expectedSpace, installationId, instanceId } = config;
  const body = JSON.stringify({ ...fields, expectedService, expectedSpace, installationId, instanceId });
  return new Promise((resolve, reject) => {
    const headers = { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) };
    const call = request({ socketPath: config.socket, path, method: 'POST', agent: false, timeout: limit, headers });
    // Rejected first: with the last bytes already here, a destroyed call would still end as if all were well.
    const abort = (code: string) => {
      reject(new Failure(code));
      call.destroy();
    };
    call.on('timeout', () => abort('runtime_request_timeout')).on('error', reject);
    call.on('response', (response) => {
      let text = '';
      response.on('error', reject).setEncoding('utf8');
      response.on('data', (part: string) => {
        text += part;
        if (text.length > longestAnswer) abort('runtime_response_too_large');
      });
      response.on('end', () => {
        const answer = parseJSON(text);
        if (response.statusCode === 200 && answer !== undefined) resolve(answer);
        else reject(new Failure(typeof answer?.error === 'string' ? answer.error : 'runtime_request_failed'));
      });
    });
    call.end(body);
  });
}

const proofFile = ({ root }: { root: string }, token: string) => join(root, 'proofs', `${token}.json`);

/** One call of a tool, in the name of the conversation that makes it. */
export async function callTool(
  config: RuntimeConnectionConfig,
  { context, tool, args }: Pick<RuntimeProof, 'context' | 'tool' | 'args'>,
): Promise<unknown> {
  const proof = randomBytes(32).toString('hex');
  const { installationId } = config;
  const content: RuntimeProof = { context, installationId, tool, args, issued: Date.now() };
  await writePrivate(proofFile(config, proof), content);
  try {
    return await localRequest(config, `/runtime/${tool}`, { ...args, proof });
  } finally {
    await rm(proofFile(config, proof), { force: true }).catch(() => {});
  }
}

/** The tool's user may be asked for permission between the proof and the call. */
const proofLifetime = 10 * 60_000;

/** What a proof must agree with: the installation as the desktop knows it. */
interface ProvenInstallation {
  readonly runtime: string;
  readonly instanceId?: string;
  readonly installationId?: string;
  readonly profile?: string;
  readonly root?: string;
}

/** Uses up the proof of a call, and tells which conversation made it. */
export async function consumeProof(
  manifest: ProvenInstallation,
  tool: Tool,
  input: Readonly<Record<string, unknown>>,
  hosts: readonly string[],
): Promise<RuntimeProof['context']> {
  const refused = () => new Failure('runtime_identity_unavailable');
  const { proof: token } = input;
  if (typeof token !== 'string' || !isHex(token, 64) || !manifest.root) throw refused();
  const file = proofFile({ root: manifest.root }, token);
  const claimed = `${file}.${randomBytes(8).toString('hex')}`;
  try {
    // Only one of several calls with this proof gets it.
    await rename(file, claimed);
  } catch {
    throw refused();
  }
  try {
    const proof = await readPrivate<RuntimeProof>(claimed);
    const { context, issued } = proof;
    const age = Date.now() - issued;
    const valid =
      proof.installationId === manifest.installationId &&
      (['runtime', 'instanceId', 'profile'] as const).every((name) => context[name] === manifest[name]) &&
      hosts.includes(context.host) &&
      [context.conversationRef, context.sessionRef].every((ref) => typeof ref === 'string' && ref !== '') &&
      proof.tool === tool &&
      isDeepStrictEqual(proof.args, toolArguments(tool, input)) &&
      age >= 0 &&
      age < proofLifetime;
    if (!valid) throw refused();
    return context;
  } finally {
    await rm(claimed, { force: true });
  }
}

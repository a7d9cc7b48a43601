import { randomBytes } from 'node:crypto';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '../../../contracts/failure.js';
import type { RuntimeConnectionConfig, RuntimeProof, Tool } from '../../../contracts/runtimes/installation.js';
import { isHex } from '../../../domain/ids.js';
import { localRequest } from './connection.js';
import { readPrivate, writePrivate } from './private-files.js';
import { longestText, toolActions, toolWords } from './tool-words.js';

/** What a call may carry, in a fixed order. Everything else is dropped. */
export function toolArguments(tool: Tool, input: unknown): Record<string, string> {
  const given = (input ?? {}) as Record<string, unknown>;
  const fields = ['action', ...Object.keys(toolWords[tool].fields)].filter((name) => Object.hasOwn(given, name));
  const wrong = fields.find((name) => typeof given[name] !== 'string' || given[name].length > longestText);
  if (wrong) throw invalidCall(`${wrong} has to be a text of up to ${longestText} characters`);
  if (!toolActions[tool].includes(given.action as string)) {
    throw invalidCall(`action has to be one of ${toolActions[tool].join(', ')}`);
  }
  return Object.fromEntries(fields.map((name) => [name, given[name]])) as Record<string, string>;
}

/** The agent reads it. */
const invalidCall = (reason: string) => new Failure(`runtime_invocation_invalid: ${reason}`);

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

/*
 * Keeps one receipt file for each batch, so that a reply gets permission to be posted once. A call
 * first matches the batch's manifest to the device and the conversation, then loads the receipt or
 * starts an empty one, changes it in memory and publishes it through `save`. `prepare` stores an
 * operation under the agent's key, `confirm` has `verify` compare it with the platform, and
 * `complete` closes the batch once no operation is left unconfirmed. A refusal is a `Failure`
 * whose code may carry a hint for the agent.
 */
import { randomBytes } from 'node:crypto';
import type { ReplyManifest, ReplyOperation, ReplyReceipt } from '../../contracts/bridge.js';
import { Failure, systemCode } from '../../contracts/failure.js';
import type { WorkContext } from '../../data-contracts/index.js';
import {
  hasReceipts,
  isReplyId,
  isReplyKind,
  replyIdInWords,
  replyKindsInWords,
} from '../../domain/artifacts/reply-rules.js';
import { sameRuntimeConversation } from '../../domain/artifacts/runtime-conversation.js';
import { isHex } from '../../domain/ids.js';
import { isRecord } from '../../domain/json.js';
import { manifestsFolder, readReplyFile, receiptsFolder } from '../events/journal-files.js';
import { atomicJSON } from '../files.js';

/** From an agent: only its conversation was checked. */
export interface ReplyInput {
  action?: unknown;
  batch_id?: unknown;
  session?: unknown;
  agent?: unknown;
  work_context?: WorkContext;
  /**
   * The agent's own name for one reply. Asking again with the same key means the same reply, not a
   * further one.
   */
  operation_key?: unknown;
  kind?: unknown;
  parent_id?: unknown;
  operation_id?: unknown;
  native_id?: unknown;
}

export interface ReplyReceiptResult {
  version: 1;
  operation_id?: string;
  status: 'pending' | 'confirmed' | 'complete';
  /** The one permission to post this reply. */
  can_send?: boolean;
}

export type PostedReply = ReplyOperation & { native_id: string };

/** Looks on the platform whether the reply is there, and gives what it found. */
export type VerifyReply = (
  manifest: ReplyManifest,
  operation: PostedReply,
) => Promise<{ native_id?: unknown; kind?: unknown; parent_id?: unknown }>;

interface ReceiptRequest {
  input: ReplyInput;
  statePath: string;
  device: string;
  verify: VerifyReply;
  assertCurrent: () => void;
}

const mostOperations = 128;

/**
 * Keeps which replies an agent posted to a delivered batch. Each is prepared, posted, then confirmed; one that is
 * prepared a second time may be on the platform already, so it may not be posted again.
 */
export async function replyReceipt(request: ReceiptRequest): Promise<ReplyReceiptResult> {
  const { input, statePath, verify, assertCurrent } = request;
  const { action, batch_id, operation_key: key } = input;
  const isKnown = action === 'prepare' || action === 'confirm' || action === 'complete';
  check(isKnown, invalid('action has to be prepare, confirm or complete'));
  check(isHex(batch_id, 64), invalid('batch_id has to be the one in the message that brought the feedback'));
  const manifest = readManifest(request, batch_id);

  const stored = readReplyFile(receiptsFolder(statePath), batch_id) as ReplyReceipt | null;
  // Whether `stored` was null also decides in `save` if the file may only be created or may be
  // replaced.
  const receipt: ReplyReceipt = stored ?? { version: 1, batch_id, complete: false, operations: {} };
  const { operations } = receipt;
  const sound = receipt.version === 1 && receipt.batch_id === batch_id && isRecord(operations);
  check(sound, 'reply_receipt_invalid');

  async function save(): Promise<void> {
    const file = `${receiptsFolder(statePath)}/${batch_id as string}.json`;
    try {
      // `assertCurrent` runs just before the file is published, so when it throws, nothing of this
      // change is kept.
      await atomicJSON(file, receipt, { createOnly: stored === null, beforePublish: assertCurrent });
    } catch (error) {
      // The Bridge found meanwhile that the batch wasn't delivered, and closed it.
      if (stored === null && systemCode(error) === 'EEXIST') throw new Failure('reply_receipt_closed');
      throw error;
    }
  }

  if (action === 'complete') {
    // A batch without operations has nothing open and can be completed at once.
    const open = Object.keys(operations).filter((name) => operations[name]!.status !== 'confirmed');
    check(open.length === 0, `reply_outcome_unknown: no confirm has come yet for ${open.join(', ')}`);
    receipt.complete = true;
    // Completing again keeps the first time.
    receipt.completed_at ??= Date.now();
    await save();
    return { version: 1, status: 'complete' };
  }

  check(isOperationKey(key), invalid('operation_key has to be up to 100 letters, digits, "-" and "_"'));
  // A key such as `toString` is allowed, and a plain lookup would find the inherited function and
  // take it for an earlier operation.
  const operation = Object.hasOwn(operations, key) ? operations[key] : undefined;

  if (action === 'prepare') {
    const { kind, parent_id = '' } = input;
    const fits = typeof parent_id === 'string' && isReplyKind(manifest, kind, parent_id);
    check(fits, invalid(replyKindsInWords(manifest)));
    // Comes before the check for a closed batch, so a repeated `prepare` still learns its status
    // after completion. The same key with another kind or parent is a conflict.
    if (operation) {
      check(operation.kind === kind && (operation.parent_id ?? '') === parent_id, 'reply_receipt_conflict');
      return { version: 1, operation_id: operation.id, status: operation.status, can_send: false };
    }
    // Confirmed operations count too: with 127 stored one more fits, with 128 none does.
    const open = !receipt.complete && Object.keys(operations).length < mostOperations;
    check(open, 'reply_receipt_closed');
    const id = randomBytes(16).toString('hex');
    operations[key] = { id, kind, parent_id, status: 'pending', created_at: Date.now() };
    // Permission is given only after the operation is on disk. If saving fails, the agent gets an
    // error and no `can_send`.
    await save();
    return { version: 1, operation_id: id, status: 'pending', can_send: true };
  }

  const { operation_id, native_id } = input;
  const isPrepared = operation && operation.id === operation_id;
  check(isPrepared, invalid('operation_id has to be what prepare returned for this operation_key'));
  check(isReplyId(manifest, native_id), invalid(replyIdInWords(manifest)));
  // A repeated confirmation is answered from the receipt without asking the platform again,
  // provided that it names the same reply.
  if (operation.status === 'confirmed') {
    check(operation.native_id === native_id, 'reply_receipt_conflict');
    return { version: 1, operation_id: operation.id, status: 'confirmed' };
  }
  // The id goes into a copy, so after a mismatch the stored operation is still pending and can be
  // confirmed with another id.
  const found = await verify(manifest, { ...operation, native_id });
  // Compared strictly: a number 7 doesn't match '7', and for a reply prepared without a parent
  // `verify` has to give an empty string, not undefined.
  const same =
    found.native_id === native_id && found.kind === operation.kind && found.parent_id === operation.parent_id;
  check(same, 'reply_receipt_mismatch');
  Object.assign(operation, { native_id, status: 'confirmed', confirmed_at: Date.now() });
  await save();
  return { version: 1, status: 'confirmed' };
}

function readManifest({ input, statePath, device }: ReceiptRequest, batch: string): ReplyManifest {
  const manifest = readReplyFile(manifestsFolder(statePath), batch) as ReplyManifest | null;
  // A missing manifest fails here like a foreign one, with the same code. The device comes from
  // the request, not from the agent's input.
  const own =
    manifest?.version === 1 &&
    manifest.batch_id === batch &&
    manifest.device_id === device &&
    manifest.session_id === input.session &&
    manifest.agent_id === input.agent &&
    sameRuntimeConversation(manifest.work_context, input.work_context);
  check(own, 'reply_manifest_mismatch');
  check(hasReceipts(manifest.object), 'google_reply_receipt_unsupported');
  return manifest;
}

function isOperationKey(key: unknown): key is string {
  // Assigning to `__proto__` would change the object's prototype instead of storing an operation,
  // and the receipt would be saved without it.
  const reserved = key === '__proto__' || key === 'constructor' || key === 'prototype';
  return typeof key === 'string' && /^[A-Za-z0-9_-]{1,100}$/.test(key) && !reserved;
}

/** The agent reads it. */
const invalid = (reason: string) => `reply_receipt_invalid: ${reason}`;

function check(condition: unknown, code: string): asserts condition {
  if (!condition) throw new Failure(code);
}

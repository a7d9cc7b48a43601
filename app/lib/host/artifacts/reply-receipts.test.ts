import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { ReplyManifest, ReplyReceipt } from '../../contracts/bridge.js';
import { artifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import { manifestsFolder, receiptsFolder } from '../events/journal-files.js';
import { replyReceipt, type ReplyInput, type VerifyReply } from './reply-receipts.js';

const batch_id = 'b'.repeat(64);
const device = 'd'.repeat(32);
const uuid = '0b5c1f9e-9d0a-4f4e-8d5e-3a1f5d0c7b21';
let statePath: string;
const receiptFile = () => `${receiptsFolder(statePath)}/${batch_id}.json`;
const receipt = () => JSON.parse(readFileSync(receiptFile(), 'utf8')) as ReplyReceipt;

function deliver(provider: string, kind: string, change: Partial<ReplyManifest> = {}) {
  const native_id = { notion: uuid, gitlab: '1_2', gitee: '1_2' }[provider] ?? '12';
  const object = { ...artifactIdentity(provider, kind, native_id), title: '', url: 'https://example.com/' };
  const manifest = { version: 1, batch_id, device_id: device, session_id: 'session', agent_id: 'main', object };
  mkdirSync(manifestsFolder(statePath), { recursive: true });
  writeFileSync(`${manifestsFolder(statePath)}/${batch_id}.json`, JSON.stringify({ ...manifest, ...change }));
}

beforeEach(() => {
  statePath = `${temporaryFolder()}/bridge.json.state`;
  deliver('github', 'pull_request');
});

const found: VerifyReply = async (_manifest, operation) => operation;

function ask(action: string, input: ReplyInput = {}, verify = found, assertCurrent = () => {}) {
  const request = { batch_id, session: 'session', agent: 'main', operation_key: 'one', ...input, action };
  return replyReceipt({ input: request, statePath, device, verify, assertCurrent });
}

const prepare = (input: ReplyInput = {}) => ask('prepare', { kind: 'issue_comment', ...input });

test('a reply is allowed once, confirmed as found, and then part of a complete batch', async () => {
  const { operation_id, ...first } = await prepare();
  expect(first).toEqual({ version: 1, status: 'pending', can_send: true });
  expect(await prepare()).toEqual({ version: 1, operation_id, status: 'pending', can_send: false });
  await expect(ask('complete')).rejects.toThrow('reply_outcome_unknown');

  const confirm = (native_id: string, verify?: VerifyReply) => ask('confirm', { operation_id, native_id }, verify);
  const another: VerifyReply = async (_manifest, operation) => ({ ...operation, native_id: '8' });
  await expect(confirm('#issuecomment-7')).rejects.toThrow('native_id has to be the number');
  await expect(confirm('7', another)).rejects.toThrow('reply_receipt_mismatch');
  expect(receipt().operations.one).not.toHaveProperty('native_id');
  expect(await confirm('7')).toEqual({ version: 1, status: 'confirmed' });
  expect(await confirm('7')).toEqual({ version: 1, operation_id, status: 'confirmed' });
  await expect(confirm('8')).rejects.toThrow('reply_receipt_conflict');

  await ask('complete');
  const { completed_at } = receipt();
  await ask('complete');
  expect(receipt()).toMatchObject({ complete: true, completed_at, operations: { one: { status: 'confirmed' } } });
  await expect(prepare({ operation_key: 'two' })).rejects.toThrow('reply_receipt_closed');
});

test('a batch takes 128 replies, whatever their keys', async () => {
  for (const operation_key of ['toString', ...Array.from({ length: 127 }, (_, index) => `reply-${index}`)]) {
    expect(await prepare({ operation_key })).toMatchObject({ can_send: true });
  }
  await expect(prepare({ operation_key: 'last' })).rejects.toThrow('reply_receipt_closed');
  await expect(prepare({ operation_key: '__proto__' })).rejects.toThrow('reply_receipt_invalid');
});

test('the Bridge may close an undelivered batch at any moment', async () => {
  const closed = JSON.stringify({ version: 1, batch_id, complete: true, operations: {} });
  const close = () => {
    mkdirSync(receiptsFolder(statePath), { recursive: true });
    writeFileSync(receiptFile(), closed);
  };
  await expect(ask('prepare', { kind: 'issue_comment' }, found, close)).rejects.toThrow('reply_receipt_closed');
  expect(readFileSync(receiptFile(), 'utf8')).toBe(closed);
  await expect(prepare()).rejects.toThrow('reply_receipt_closed');
});

test('nothing is written for an account that is gone', async () => {
  const gone = () => {
    throw new Error('selected_service_or_space_changed');
  };
  await expect(ask('prepare', { kind: 'issue_comment' }, found, gone)).rejects.toThrow('selected_service');
  expect(await prepare()).toMatchObject({ can_send: true });
});

describe('only the conversation that got the batch may reply', () => {
  const hermes = { runtime: 'hermes', conversationRef: 'talk', sessionRef: 'first' } as const;

  test.each<[string, ReplyInput, Partial<ReplyManifest>, string?]>([
    ['another session', { session: 'another' }, {}, 'reply_manifest_mismatch'],
    ['another device', {}, { device_id: 'another' }, 'reply_manifest_mismatch'],
    ['another runtime', { work_context: hermes }, {}, 'reply_manifest_mismatch'],
    ['a later session of it', { work_context: { ...hermes, sessionRef: 'second' } }, { work_context: hermes }],
  ])('%s', async (_name, input, manifest, failure) => {
    deliver('github', 'pull_request', manifest);
    if (failure) await expect(prepare(input)).rejects.toThrow(failure);
    else await prepare(input);
  });
});

describe('each platform has its kinds of replies', () => {
  const invalid = 'reply_receipt_invalid';

  test.each<[provider: string, object: string, kind: string, parent?: string, failure?: string]>([
    ['github', 'pull_request', 'pull_request_review_comment', '12'],
    [
      'github',
      'pull_request',
      'pull_request_review_comment',
      undefined,
      'the first comment of the thread as parent_id',
    ],
    ['github', 'pull_request', 'pull_request_review', '12', 'pull_request_review without parent_id'],
    ['github', 'issue', 'pull_request_review', undefined, invalid],
    ['gitee', 'pull_request', 'document_reply', '12', invalid],
    ['notion', 'page', 'document_reply', uuid],
    ['notion', 'page', 'document_reply', uuid.replace('0', '1'), invalid],
    ['gitlab', 'merge_request', 'document_reply', 'thread', 'document_reply with the discussion_id'],
    ['feishu', 'docx', 'document_reply', '12'],
    ['google', 'form', 'document_reply', '12'],
    ['google', 'document', 'document_reply', '12', 'google_reply_receipt_unsupported'],
  ])('%s %s: %s to %s', async (provider, object, kind, parent_id, failure) => {
    deliver(provider, object, { discussion_id: uuid });
    const prepared = prepare({ kind, parent_id });
    if (failure) await expect(prepared).rejects.toThrow(failure);
    else expect(await prepared).toMatchObject({ can_send: true });
  });
});

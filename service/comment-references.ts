import { createHash } from 'node:crypto';
import { artifactIdentity, type ArtifactIdentity } from '../app/lib/domain/artifacts/artifact-identity.js';
import { activeBinding, type Binding } from './artifact-bindings.js';
import { offerTask, type TaskContent } from './dispatches.js';
import { check, refuse, type Call, type Routes } from './http.js';
import type { Push } from './push.js';
import type { Account } from './store.js';

/** A comment that a computer has heard of on a platform which this service can't see. It says only where to read it. */
export interface CommentReference {
  /** The same however often the comment is reported. */
  id: string;
  /** The artifact's external id. */
  object: string;
  /** What its conversation is to get, until somebody has bound the artifact. */
  item?: TaskContent;
}

interface Place {
  id: string;
  object: ArtifactIdentity;
}

const idOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32);

function mergeRequestNote({ instance_url, project_id, number, binding_id, note_id }: Record<string, string>): Place {
  const object = artifactIdentity('gitlab', 'merge_request', `${project_id}_${number}`, instance_url);
  check(binding_id && note_id, 'invalid_comment_reference');
  return { id: idOf(`${binding_id}:${note_id}`), object };
}

/** The desktop makes the same id for a comment on a document that nobody has bound yet. */
const documentComment =
  (provider: 'feishu' | 'lark') =>
  ({ tenant_key, file_type, file_token, comment_id, reply_id }: Record<string, string>): Place => ({
    id: idOf(JSON.stringify([provider, tenant_key, `${provider}:${file_type}:${file_token}`, comment_id, reply_id])),
    object: artifactIdentity(provider, file_type, file_token),
  });

const readers = {
  feishu: documentComment('feishu'),
  lark: documentComment('lark'),
  gitlab: mergeRequestNote,
};

export function createCommentReferences(push: Push) {
  function take({ account, data }: Call, provider: keyof typeof readers) {
    const { id, object } = read(provider, data);
    const references = (account.references ??= []);
    let known = references.find((reference) => reference.id === id);
    if (!known) {
      known = { id, object: object.externalId, item: itemOf(id, object, data) };
      references.push(known);
      account.usage.events += 1;
      // It may have come to another computer than the one whose agent made the artifact.
      const binding = activeBinding(account, object.externalId);
      if (binding) hand(account, binding, known);
    }
    return { ok: true, ...(known.item && { pending: true }) };
  }

  function hand(account: Account, binding: Binding, reference: CommentReference) {
    offerTask(account, push, binding, reference.item!);
    delete reference.item;
  }

  return {
    routes: Object.fromEntries(
      (Object.keys(readers) as (keyof typeof readers)[]).map((provider) => [
        `POST /api/v1/${provider}/comment-references`,
        (call: Call) => take(call, provider),
      ]),
    ) as Routes,

    /** Hands over what came before the artifact was bound. */
    bound(account: Account, binding: Binding) {
      for (const reference of account.references ?? []) {
        if (reference.item && reference.object === binding.object.externalId) hand(account, binding, reference);
      }
    },
  };
}

export type CommentReferences = ReturnType<typeof createCommentReferences>;

function read(provider: keyof typeof readers, reference: any): Place {
  try {
    return readers[provider](reference);
  } catch {
    throw refuse(400, 'invalid_comment_reference');
  }
}

function itemOf(id: string, object: ArtifactIdentity, reference: { url?: string; received_at?: number }) {
  const { provider, instance, kind, native_id, externalId } = object;
  const event = `${provider}_comment_reference`;
  const url = reference.url ?? '';
  const received_at = reference.received_at ?? Math.floor(Date.now() / 1000);
  return {
    ...{ id, provider, intake: 'inbox', topic: 'comment', event, event_kind: event, received_at },
    ...{ instance, external_id: externalId, object_id: native_id, object_kind: kind, object: { ...object, url } },
    ...{ title: '', url, source_url: url, source_event_id: `comment:${id}` },
    message: JSON.stringify({ ...reference, type: event }),
  };
}

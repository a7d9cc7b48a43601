import type { ReplyManifest } from '../../../contracts/bridge.js';
import { Failure } from '../../../contracts/failure.js';
import { artifactIdentity, nativeID } from '../../../domain/artifacts/artifact-identity.js';
import { str } from '../../../domain/facts.js';
import { gitlabLocation, type Connection } from '../../../domain/sources/gitlab/merge-requests.js';
import type { PostedReply } from '../../../host/artifacts/reply-receipts.js';

/** Reads one path of an instance's API. */
export type AskGitlab = (path: string) => Promise<any>;

export const isDiscussionId = (id: unknown): id is string => typeof id === 'string' && /^[\w-]{1,128}$/.test(id);

/** What lies at the address, as the instance itself says. */
export async function resolveGitlabMR({ instance: given }: Connection, url: string, ask: AskGitlab) {
  const { instance, repo, number } = gitlabLocation(url, given);
  const project = await ask(`/projects/${encodeURIComponent(repo)}`);
  const id = nativeID(project?.id, true);
  // A project that has moved still answers to its former path.
  if (gitlabLocation(project.web_url, instance, false).repo !== repo) {
    throw new Failure('gitlab_project_identity_mismatch');
  }
  const found = await ask(`/projects/${id}/merge_requests/${number}`);
  const address = `${instance}/${repo}/-/merge_requests/${number}`;
  const same = str(found?.project_id) === id && str(found.iid) === number && found.web_url === address;
  if (!same) throw new Failure('gitlab_object_identity_mismatch');
  const identity = artifactIdentity('gitlab', 'merge_request', `${id}_${number}`, instance);
  return { ...identity, title: `${repo} !${number}`, url: address };
}

/** A merge request's place in the API. */
export function mergeRequestPath(nativeId: string): string {
  const [project, number] = nativeId.split('_');
  return `/projects/${project}/merge_requests/${number}`;
}

/** Whether an agent's reply really stands in the discussion that it answers. */
export async function verifyGitlabReply(
  connection: Connection,
  { object, discussion_id }: ReplyManifest,
  operation: PostedReply,
  ask: AskGitlab,
): Promise<PostedReply> {
  const { externalId, native_id } = await resolveGitlabMR(connection, object.url, ask);
  const { parent_id } = operation;
  const asked = externalId === object.externalId && parent_id === discussion_id && isDiscussionId(parent_id);
  if (!asked) throw new Failure('reply_receipt_mismatch');
  const discussion = await ask(`${mergeRequestPath(native_id)}/discussions/${parent_id}`);
  const notes: unknown[] = Array.isArray(discussion?.notes) ? discussion.notes : [];
  const stands = notes.some((note) => str((note as { id?: unknown } | null)?.id) === operation.native_id);
  if (discussion?.id !== parent_id || !stands) throw new Failure('reply_receipt_mismatch');
  return operation;
}

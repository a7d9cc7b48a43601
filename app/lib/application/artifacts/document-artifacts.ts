/*
 * Resolves a document's address to an artifact that can be bound, and confirms that a posted reply
 * exists. Both work through a `DocumentClient` and reject as soon as one of its requests does.
 */
import type { DocumentClient } from '../../contracts/artifacts/document-client.js';
import type { ReplyManifest } from '../../contracts/bridge.js';
import { Failure } from '../../contracts/failure.js';
import { artifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import type { PostedReply } from '../../host/artifacts/reply-receipts.js';
import type { ResolvedArtifact } from './binding-requests.js';

/** The Feishu or Lark document at an address, found with the user's own app. */
export async function resolveDocumentArtifact(client: DocumentClient, url: string): Promise<ResolvedArtifact> {
  const tenant_key = await client.tenant();
  const { kind, externalId } = await client.locate(url);
  const token = tokenOf(externalId);
  // Also a check that the app can read the document. The platform's address is stored, but the
  // location below comes from the address given.
  const { url: address } = await client.metadata(kind, token);
  // Whiteboards have no metadata that would prove that the app may read them.
  if (kind === 'whiteboard') await client.request(`/board/v1/whiteboards/${token}/nodes`);
  const location = locationOf(new URL(url));
  return {
    object: {
      ...artifactIdentity(client.provider, kind, token),
      url: address,
      ...(Object.keys(location).length > 0 && { location }),
    },
    tenant_key,
    locally_verified: true,
  };
}

/**
 * `a:b:c` gives `c`; fewer than three parts give an empty token.
 */
const tokenOf = (legacyId: string) => legacyId.split(':')[2] ?? '';

function locationOf({ searchParams, hash }: URL): Record<string, string> {
  const location: Record<string, string> = {};
  // Other parameters are dropped. A listed one that is repeated or empty, as in `?sheet=a&sheet=b`
  // or `?table=`, throws instead of pointing to the wrong place.
  for (const name of ['table', 'view', 'record', 'sheet', 'range']) {
    const [value, ...more] = searchParams.getAll(name);
    if (value === undefined) continue;
    if (more.length > 0 || !/^[\w!:$.-]{1,160}$/.test(value)) throw new Failure('artifact_location_invalid');
    location[name] = value;
  }
  // Unlike a bad parameter, a fragment that doesn't fit is left out silently. `#part-2` becomes
  // the anchor `part-2`.
  if (/^#[\w-]{1,160}$/.test(hash)) location.anchor = hash.slice(1);
  return location;
}

/**
 * At the 100 replies asked for per page, this covers 20,000; a reply beyond them counts as not
 * found.
 */
const mostPages = 200;

/** Finds the reply among those that the document's platform lists below the comment. */
export async function verifyDocumentReply(
  client: Pick<DocumentClient, 'request'>,
  { object }: ReplyManifest,
  operation: PostedReply,
): Promise<PostedReply> {
  const token = object.native_id ?? tokenOf(object.externalId);
  // The token becomes part of a path, so slashes and the empty result of `tokenOf` have to stop
  // here.
  if (!/^[\w-]{1,128}$/.test(token)) throw new Failure('reply_receipt_mismatch');
  const replies = `/drive/v1/files/${token}/comments/${operation.parent_id}/replies`;
  const seen = new Set<string>();
  const query = new URLSearchParams({ file_type: object.kind, page_size: '100' });
  for (let page = 0; page < mostPages; page++) {
    const { items, has_more, page_token } = await client.request(`${replies}?${query}`);
    if (!Array.isArray(items)) throw new Failure('reply_receipt_mismatch');
    if (items.some((item) => item?.reply_id === operation.native_id)) return operation;
    // Only an explicit false ends the list. Otherwise a new page token is required, so that a
    // broken or circling list isn't taken for a missing reply.
    if (has_more === false) break;
    if (typeof page_token !== 'string' || !page_token || seen.has(page_token)) {
      throw new Failure('feishu_incomplete_page');
    }
    seen.add(page_token);
    query.set('page_token', page_token);
  }
  throw new Failure('reply_receipt_not_found');
}

import { Failure } from '../../../contracts/failure.js';
import {
  atPlace,
  feishuObject,
  feishuURL,
  normalizeFeishuKind,
  pathOf,
  type FeishuObject,
} from '../../../domain/sources/feishu/documents.js';
import type { FeishuClient } from './open-api.js';

type Client = Pick<FeishuClient, 'provider' | 'request'>;

/** The document at an address; behind a wiki's page, the one that it shows. */
export async function resolveFeishuArtifact(client: Client, value: unknown): Promise<FeishuObject> {
  const { provider } = client;
  const url = feishuURL(value, provider);
  let { kind, token }: { kind: unknown; token: unknown } = pathOf(url);
  if (kind === 'wiki') {
    const path = `/wiki/v2/spaces/get_node?token=${token as string}`;
    const { node } = (await client.request(path)) ?? {};
    kind = normalizeFeishuKind(node?.obj_type);
    token = node?.obj_token;
  }
  const object = feishuObject(provider, kind, token, url.origin + url.pathname.replace(/\/$/, ''));
  return provider === 'lark' && kind === 'bitable' ? atPlace(object, url) : object;
}

/** The document that a comment event names. Its address comes from the platform. */
export async function eventArtifact(client: Client, kind: string, token: string): Promise<FeishuObject> {
  const object = feishuObject(client.provider, kind, token);
  // It has no metadata, and is found by its token alone.
  if (kind === 'whiteboard') return object;
  const answer = await client.request('/drive/v1/metas/batch_query', {
    request_docs: [{ doc_type: kind, doc_token: token }],
    with_url: true,
  });
  const metas: unknown = answer?.metas;
  const meta = Array.isArray(metas) && metas.find((one) => one?.doc_token === token && one.doc_type === kind);
  if (!meta?.url) throw new Failure('feishu_object_metadata_unavailable');
  const { origin, pathname } = feishuURL(meta.url, client.provider);
  return { ...object, url: origin + pathname };
}

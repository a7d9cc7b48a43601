import { Failure } from '../../../contracts/failure.js';
import { documentProvider, larkProvider, type DocumentProvider } from './provider.js';

/** One document on Feishu or Lark. */
export interface FeishuObject {
  provider: DocumentProvider;
  kind: string;
  /** provider:kind:token. An artifact's identity has another one. */
  externalId: string;
  /** Without query and fragment; empty for a whiteboard that only a comment told of. */
  url: string;
  /** In a bitable of Lark. */
  location?: { table_id?: string; view_id?: string; record_id?: string };
}

const tokenForm = /^[\w-]{1,128}$/;
export const isToken = (value: unknown): value is string => typeof value === 'string' && tokenForm.test(value);

const unsupported = () => new Failure('unsupported_document_url');

/** The address of a document of this brand, and of no other. */
export function feishuURL(address: unknown, provider: DocumentProvider = 'feishu'): URL {
  if (documentProvider(address) !== provider) throw unsupported();
  return new URL(address as string);
}

export const normalizeFeishuKind = (kind: unknown): unknown => (kind === 'board' ? 'whiteboard' : kind);

const kindsByPath: Readonly<Record<string, string>> = {
  docx: 'docx',
  sheets: 'sheet',
  slides: 'slides',
  board: 'whiteboard',
  base: 'bitable',
  /** Its page is a document of any kind. */
  wiki: 'wiki',
};

export function pathOf({ pathname }: URL): { kind: string; token: string } {
  const [, segment = '', token] = /^\/(\w+)\/([\w-]{1,128})\/?$/.exec(pathname) ?? [];
  if (!token || !Object.hasOwn(kindsByPath, segment)) throw new Failure('unsupported_document_type');
  return { kind: kindsByPath[segment]!, token };
}

export function feishuObject(provider: DocumentProvider, kind: unknown, token: unknown, url = ''): FeishuObject {
  const known = typeof kind === 'string' && larkProvider(provider).kinds.includes(kind);
  if (!known || !isToken(token)) throw new Failure('unsupported_document_type');
  return { provider, kind, externalId: `${provider}:${kind}:${token}`, url };
}

/** The same bitable, at the place to which the address leads. */
export function atPlace(object: FeishuObject, { searchParams }: URL): FeishuObject {
  const given = new URLSearchParams();
  for (const name of ['table', 'view', 'record']) {
    const [value, ...more] = searchParams.getAll(name);
    if (value === undefined) continue;
    if (more.length || !isToken(value)) throw unsupported();
    given.set(name, value);
  }
  if (!given.size) return object;
  if (!given.has('table')) throw unsupported();
  const location = Object.fromEntries([...given].map(([name, value]) => [`${name}_id`, value]));
  return { ...object, url: `${object.url}?${given}`, location };
}

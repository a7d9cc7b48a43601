import { Failure } from '../../contracts/failure.js';
import { fromBase64url, parseHpkeOrigin } from './hpke-origin.js';

/*
 * Agents once wrote these into what they made, to prove later which conversation it came from. Bindings have taken
 * their place. Nothing here calls this: it is for an older plugin, and for the hosted service, which still meet them.
 */

interface Carrier {
  containers: readonly string[];
  write: (marker: string) => string;
  rule: string;
}

const github: Carrier = {
  containers: ['pull_request_body', 'issue_body'],
  write: (marker) => `<!-- ${marker} -->`,
  rule:
    'GitHub 标记格式约定：tavirn_origin 返回未包装的原始 marker。写入 PR 或 Issue 正文末尾时，以 ' +
    '<!-- ${marker} --> 包裹一次。不要写入评论、代码块，也不要自行填写 Session ID 或 Agent ID。',
};
const documents: Carrier = {
  containers: ['document_content'],
  write: (marker) => marker,
  rule: '飞书标记格式约定：tavirn_origin 返回未包装的原始 marker。按 prepare 返回的产物写入说明放置完整标记。不要改写或截断标记。',
};
const carriers: Readonly<Record<string, Carrier>> = { github, feishu: documents, lark: documents };

interface MarkedContent {
  provider: string;
  container: string;
  content: unknown;
}

const secondForm = /^tavirn-origin:v2:[\w-]+(?:\.[\w-]+){4}$/;
const wrapped = 'tavirn-origin:v2:b64.';

export function parseOriginMarker(value: unknown): { version: 2 | 3; marker: string } {
  if (typeof value !== 'string' || value.length > 16384) throw new Failure('origin_marker_invalid');
  if (value.startsWith('tavirn-origin:v3:')) {
    parseHpkeOrigin(value);
    return { version: 3, marker: value };
  }
  // Wrapped, it doesn't look like a login token, which some agents' hosts would strike out.
  const token = value.startsWith(wrapped) && fromBase64url(value.slice(wrapped.length))?.toString('latin1');
  const plain = token ? `tavirn-origin:v2:${token}` : value;
  if (!secondForm.test(plain)) throw new Failure('origin_marker_invalid');
  return { version: 2, marker: value };
}

const supportsOriginPlatform = (provider: string): boolean => Object.hasOwn(carriers, provider);

function carrierOf(provider: string): Carrier {
  if (!supportsOriginPlatform(provider)) throw new Failure('unsupported_origin_platform');
  return carriers[provider]!;
}

/** The marker as it stands in what the platform shows. */
export function formatOriginMarker(provider: string, marker: unknown): string {
  const { marker: sound } = parseOriginMarker(marker);
  return carrierOf(provider).write(sound);
}

const markerForm = /tavirn-origin:v[23]:[A-Za-z0-9_.-]+/g;

/** The distinct origin markers in a document's text, in order of first appearance. */
export function originMarkers(content: unknown): string[] {
  if (typeof content !== 'string' || content.length > 1024 * 1024) throw new Failure('origin_marker_invalid');
  // A marker may stand in a comment, whose end would otherwise read as part of it.
  return [...new Set(content.replaceAll('-->', ' ').match(markerForm))];
}

export function extractOriginMarkers({ provider, container, content }: MarkedContent): string[] {
  const { containers } = carrierOf(provider);
  if (!containers.includes(container) || typeof content !== 'string') throw new Failure('unsupported_origin_container');
  if (/tavirn-origin:v(?![23]:)\d+:/.test(content)) throw new Failure('unsupported_origin_marker_version');
  return originMarkers(content);
}

/** Fails unless the content has this marker and no other. */
export function verifyOriginMarker(carrier: MarkedContent, expected: unknown): void {
  const { marker } = parseOriginMarker(expected);
  const found = extractOriginMarkers(carrier);
  if (!found.includes(marker)) throw new Failure('origin_marker_missing');
  if (found.length > 1) throw new Failure('origin_conflict');
}

/** What an agent is told about writing a marker. */
export const originFormatRule = (provider: string): string => carrierOf(provider).rule;

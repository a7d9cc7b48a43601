/*
 * Gives artifacts of several platforms one stable identity and checks stored identities by
 * computing them again. artifactIdentity looks the provider up in a fixed table, validates kind
 * and native id, settles the instance and joins the parts into externalId. verifyArtifactIdentity
 * reruns that on a stored object and compares, and artifact adds title and link to the verified
 * result. parsePlatformJSON serves the same end, keeping large numeric ids from being rounded.
 */
import { BlockList, isIP } from 'node:net';
import { Failure } from '../../contracts/failure.js';
import { str } from '../facts.js';
import { decimal, form, uuid } from '../ids.js';

/*
 * The hosted service computes the same identities, byte for byte. URLs and titles only locate an artifact
 * and never take part in its identity.
 */

interface Platform {
  kinds: readonly string[];
  /** A bare host name; only a GitLab identity carries a whole address. */
  instance: string;
  /**
   * A narrower form, tested after the general one in nativeID; without it the general check is the
   * whole rule.
   */
  nativeId?: RegExp;
}

const decimalNumber = form(decimal);
/**
 * No colon is allowed, so the id at the end of an externalId cannot contain the separator.
 */
const plainId = /^[A-Za-z0-9_-]{1,128}$/;

/**
 * satisfies checks the entries yet keeps their literal keys, so Provider follows from this table.
 * Changing an instance changes the externalId of the platform's artifacts, and stored identities
 * then no longer verify.
 */
const platforms = {
  figma: { kinds: ['file'], instance: 'www.figma.com', nativeId: form('[A-Za-z0-9]{8,128}') },
  linear: { kinds: ['issue'], instance: 'linear.app', nativeId: form(uuid) },
  clickup: { kinds: ['task'], instance: 'app.clickup.com' },
  bitbucket: { kinds: ['pull_request'], instance: 'bitbucket.org', nativeId: form(`${uuid}_${decimal}`) },
  frameio: { kinds: ['file'], instance: 'next.frame.io', nativeId: form(`${uuid}_${uuid}`) },
  gitee: { kinds: ['pull_request'], instance: 'gitee.com', nativeId: form(`${decimal}_${decimal}`) },
  gitlab: { kinds: ['merge_request'], instance: 'https://gitlab.com', nativeId: form(`${decimal}_${decimal}`) },
  notion: { kinds: ['page', 'database'], instance: 'api.notion.com', nativeId: form(uuid) },
  google: { kinds: ['document', 'spreadsheet', 'presentation', 'form'], instance: 'docs.google.com' },
  github: { kinds: ['pull_request', 'issue'], instance: 'github.com' },
  feishu: { kinds: ['docx', 'sheet', 'bitable', 'slides', 'whiteboard'], instance: 'open.feishu.cn' },
  lark: { kinds: ['docx', 'sheet', 'bitable'], instance: 'open.larksuite.com' },
} satisfies Record<string, Platform>;

export type Provider = keyof typeof platforms;

export interface ArtifactIdentity {
  identity_version: 1;
  provider: Provider;
  instance: string;
  kind: string;
  native_id: string;
  externalId: string;
}

export type IdentityField = keyof ArtifactIdentity;

/** Names the field at fault, never its value: that may be private. */
export class IdentityFailure extends Failure {
  /**
   * The field stays undefined where the failure is not pinned to one member.
   */
  constructor(readonly identityField?: IdentityField) {
    super('artifact_identity_invalid');
  }
}

export function nativeID(value: unknown, numeric = false): string {
  // Only positive safe integers become text. Others, such as 1.5 or 2 ** 53, stay numbers and fail
  // the next check, since a larger one may already have lost digits.
  const text = typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? String(value) : value;
  if (typeof text !== 'string' || !(numeric ? decimalNumber : plainId).test(text)) {
    throw new IdentityFailure('native_id');
  }
  return text;
}

export function artifactIdentity(provider: unknown, kind: unknown, id: unknown, origin?: unknown): ArtifactIdentity {
  // hasOwn keeps inherited names such as constructor from being taken for a provider.
  if (typeof provider !== 'string' || !Object.hasOwn(platforms, provider)) throw new IdentityFailure('provider');
  const name = provider as Provider;
  const platform: Platform = platforms[name];
  if (typeof kind !== 'string' || !platform.kinds.includes(kind)) throw new IdentityFailure('kind');
  const native_id = nativeID(id, name === 'github');
  // origin counts for GitLab alone and falls back to gitlab.com; other providers ignore it.
  const instance = name === 'gitlab' ? gitlabInstance(origin ?? platform.instance) : platform.instance;
  if (platform.nativeId && !platform.nativeId.test(native_id)) {
    throw new IdentityFailure(name === 'bitbucket' || name === 'frameio' ? undefined : 'native_id');
  }
  // GitHub pull request 42 gives artifact:v1:github:github.com:pull_request:42.
  const externalId = `artifact:v1:${name}:${instance}:${kind}:${native_id}`;
  return { identity_version: 1, provider: name, instance, kind, native_id, externalId };
}

/** The six identity fields, recomputed; further members of the object are ignored. */
export function verifyArtifactIdentity(object: unknown): ArtifactIdentity {
  const given = (object ?? {}) as Record<string, unknown>;
  if (given.identity_version !== 1) throw new IdentityFailure('identity_version');
  const expected = artifactIdentity(given.provider, given.kind, given.native_id, given.instance);
  // For providers other than GitLab the given instance played no part in the computation, so this
  // is where a wrong host is caught. For GitLab it refuses an address that is not in normal form.
  if (given.instance !== expected.instance) throw new IdentityFailure('instance');
  if (given.externalId !== expected.externalId) throw new IdentityFailure('externalId');
  return expected;
}

export interface Artifact {
  id: string;
  provider: Provider;
  instance: string;
  kind: string;
  native_id: string;
  title: string;
  url: string;
}

export function artifact(object: unknown): Artifact {
  const { externalId, provider, instance, kind, native_id } = verifyArtifactIdentity(object);
  // The cast holds because verification has already thrown for null and for values without
  // identity_version 1.
  const { title, url } = object as Record<string, unknown>;
  return { id: externalId, provider, instance, kind, native_id, title: str(title), url: safeURL(url) };
}

/**
 * Each segment needs at least one character, so double slashes fail, as do percent escapes.
 */
const plainPath = /^(?:\/[A-Za-z0-9_.~-]+)*\/?$/;

/** The address of a GitLab instance in its one normal form. Plain http only reaches private and local hosts. */
export function gitlabInstance(value: unknown): string {
  const url = parseURL(value);
  // The backslash is looked for in the raw text because the URL parser turns it into a slash. The
  // length limit applies to the parsed address.
  if (
    !url ||
    str(value).includes('\\') ||
    url.username ||
    url.password ||
    url.search ||
    url.hash ||
    !/^https?:$/.test(url.protocol) ||
    !plainPath.test(url.pathname) ||
    url.href.length > 512
  ) {
    throw new Failure('invalid_gitlab_instance');
  }
  // The hostname of an IPv6 URL keeps its brackets, which isIP does not accept.
  if (url.protocol === 'http:' && !localHost(url.hostname.replace(/^\[|\]$/g, ''))) {
    throw new Failure('gitlab_http_private_required');
  }
  return url.origin + url.pathname.replace(/\/$/, '');
}

/**
 * An IP address is judged by its range alone. A name passes if it is a single label, such as
 * gitlab, or ends in one of the listed suffixes.
 */
function localHost(host: string): boolean {
  if (isIP(host)) return privateGitlabAddress(host);
  return (
    /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(host) || /\.(?:test|internal|localhost|local|lan|home\.arpa)$/.test(host)
  );
}

const privateAddresses = new BlockList();
for (const [network, bits] of [
  ['127.0.0.0', 8],
  ['10.0.0.0', 8],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['100.64.0.0', 10],
] as const) {
  privateAddresses.addSubnet(network, bits, 'ipv4');
}
privateAddresses.addAddress('::1', 'ipv6');
privateAddresses.addSubnet('fc00::', 7, 'ipv6');

export function privateGitlabAddress(address: string): boolean {
  const family = isIP(address);
  // isIP gives 0 for a host name, which therefore never reaches check.
  return family !== 0 && privateAddresses.check(address, family === 4 ? 'ipv4' : 'ipv6');
}

/** JSON in which an integer too large for a number keeps its exact digits, as text. */
export function parsePlatformJSON(raw: string): any {
  let inexact = false;
  // The reviver only looks for oversized numbers and returns members unchanged.
  const value: unknown = JSON.parse(raw, (_name, member: unknown) => {
    inexact ||= tooLarge(member);
    return member;
  });
  if (!inexact) return value;
  // The exact digits survive only in the raw text, so it is parsed again with those integers
  // quoted. The first parse has already proved the text to be valid JSON.
  return JSON.parse(
    raw.replace(stringOrNumber, (token) => {
      if (token.startsWith('"') || !tooLarge(Number(token))) return token;
      // A form such as 1e300 has no plain digits to keep, so it fails rather than being passed on
      // rounded.
      if (!/^-?[0-9]+$/.test(token)) throw new Failure('platform_integer_precision_unavailable');
      return `"${token}"`;
    }),
  );
}

/**
 * Strings are matched first and whole, escapes included, so digits inside them are not taken for
 * numbers.
 */
const stringOrNumber = /"[^"\\]*(?:\\.[^"\\]*)*"|-?[0-9][0-9.eE+-]*/g;
/**
 * 2 ** 53 itself counts as too large because 9007199254740993 rounds to it and the two can no
 * longer be told apart.
 */
const tooLarge = (value: unknown) => typeof value === 'number' && Math.abs(value) >= 2 ** 53;

/** The normal form of a web address without credentials, else the empty text. */
export function safeURL(value: unknown): string {
  const url = parseURL(value);
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : '';
}

function parseURL(value: unknown): URL | undefined {
  const text = str(value);
  return URL.canParse(text) ? new URL(text) : undefined;
}

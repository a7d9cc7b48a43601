/*
 * Checks how artifact identities are built, compared and refused, and the helpers beneath them for
 * GitLab addresses, platform JSON and web links. Refusals are checked by the field they name as
 * well as by their message. The tables hold the edge cases that the patterns and number limits
 * turn on.
 */
import { expect, test } from 'vitest';
import {
  artifact,
  artifactIdentity,
  gitlabInstance,
  IdentityFailure,
  nativeID,
  parsePlatformJSON,
  safeURL,
  verifyArtifactIdentity,
} from './artifact-identity.js';

const uuid = '0123abcd-0123-0123-0123-0123456789ab';

test.each([
  ['github', 'pull_request', 42, 'artifact:v1:github:github.com:pull_request:42'],
  ['gitlab', 'merge_request', '12_34', 'artifact:v1:gitlab:https://gitlab.com:merge_request:12_34'],
  ['bitbucket', 'pull_request', `${uuid}_7`, `artifact:v1:bitbucket:bitbucket.org:pull_request:${uuid}_7`],
  ['clickup', 'task', 'a_B-9', 'artifact:v1:clickup:app.clickup.com:task:a_B-9'],
])('%s names an artifact', (provider, kind, id, externalId) => {
  expect(artifactIdentity(provider, kind, id).externalId).toBe(externalId);
});

// The name constructor is inherited by plain objects and must not pass as a provider. 2 ** 53 is
// the first integer past the safe range. The figma id passes the general pattern and fails only
// the narrower one, and the bitbucket failure names no field.
test.each([
  ['constructor', 'file', '1', 'provider'],
  ['github', 'file', '1', 'kind'],
  ['github', 'issue', 2 ** 53, 'native_id'],
  ['github', 'issue', 1.5, 'native_id'],
  ['github', 'issue', '0042', 'native_id'],
  ['github', 'issue', '1'.repeat(41), 'native_id'],
  ['figma', 'file', 'abc_defgh', 'native_id'],
  ['notion', 'page', uuid.toUpperCase(), 'native_id'],
  ['bitbucket', 'pull_request', `${uuid.toUpperCase()}_7`, undefined],
])('%s %s %s names none', (provider, kind, id, field) => {
  expect(() => artifactIdentity(provider, kind, id)).toThrow(new IdentityFailure(field as never));
  expect(fieldOf(() => artifactIdentity(provider, kind, id))).toBe(field);
});

/**
 * If run does not throw, its result is returned, so an identity accepted by mistake shows up even
 * where undefined is expected.
 */
function fieldOf(run: () => unknown): unknown {
  try {
    return run();
  } catch (error) {
    return (error as IdentityFailure).identityField;
  }
}

test('a stored identity is compared whole', () => {
  // The host is lowered, port 443 and the last slash go, but the path keeps its capitals.
  const identity = artifactIdentity('gitlab', 'merge_request', '12_34', 'https://Git.Example:443/Group/');
  expect(identity.instance).toBe('https://git.example/Group');
  const object = { ...identity, title: 'Plan', url: 'HTTPS://Git.Example' };
  expect(verifyArtifactIdentity(object)).toEqual(identity);
  expect(artifact(object)).toMatchObject({ id: identity.externalId, title: 'Plan', url: 'https://git.example/' });
  // A stored instance must already be in normal form: this one normalises to the same address and
  // is still refused.
  expect(fieldOf(() => verifyArtifactIdentity({ ...object, instance: `${identity.instance}/` }))).toBe('instance');
  expect(fieldOf(() => verifyArtifactIdentity({ ...object, externalId: 'x' }))).toBe('externalId');
  // Null is read as an empty object, so the first check, on the version, fails.
  expect(fieldOf(() => verifyArtifactIdentity(null))).toBe('identity_version');
  expect(nativeID('a-b')).toBe('a-b');
});

// An outcome starting with http is the expected normal form; anything else is the failure code. A
// bare question mark leaves an empty search and is dropped, while ?a is refused.
test.each([
  ['http://gitlab', 'http://gitlab'],
  ['http://git.team.internal/a/', 'http://git.team.internal/a'],
  ['http://10.1.2.3:8080', 'http://10.1.2.3:8080'],
  ['http://[fd00::1]', 'http://[fd00::1]'],
  ['https://example.org/?', 'https://example.org'],
  ['http://8.8.8.8', 'gitlab_http_private_required'],
  ['http://example.org', 'gitlab_http_private_required'],
  ['https://me@example.org', 'invalid_gitlab_instance'],
  ['https://example.org/a%20b', 'invalid_gitlab_instance'],
  ['https://example.org\\a', 'invalid_gitlab_instance'],
  ['https://example.org/?a', 'invalid_gitlab_instance'],
  ['ftp://example.org', 'invalid_gitlab_instance'],
  [`https://example.org/${'a'.repeat(500)}`, 'invalid_gitlab_instance'],
])('GitLab at %s is %s', (address, outcome) => {
  if (outcome.startsWith('http')) expect(gitlabInstance(address)).toBe(outcome);
  else expect(() => gitlabInstance(address)).toThrow(outcome);
});

test('platform identifiers are never rounded', () => {
  const text = 'say "9007199254740993" \\';
  // The limit is on magnitude: -9007199254740992 becomes text, 9007199254740991 stays a number.
  // The digits within the escaped quotes must stay untouched.
  const raw = `{"id": 9007199254740993, "list": [-9007199254740992, 9007199254740991, 12.5], "text": ${JSON.stringify(text)}}`;
  expect(parsePlatformJSON(raw)).toEqual({
    id: '9007199254740993',
    list: ['-9007199254740992', 9007199254740991, 12.5],
    text,
  });
  expect(() => parsePlatformJSON('[1e300]')).toThrow('platform_integer_precision_unavailable');
  // The first parse rejects this. Quoting the digits beforehand would have turned the bad key into
  // a valid one.
  expect(() => parsePlatformJSON('{9007199254740993: 1}')).toThrow(SyntaxError);
});

test('only plain web addresses are safe', () => {
  const addresses = ['HTTPS://Example.org', 'javascript:alert(1)', 'https://me:x@example.org', 'no address', null];
  expect(addresses.map(safeURL)).toEqual(['https://example.org/', '', '', '', '']);
});

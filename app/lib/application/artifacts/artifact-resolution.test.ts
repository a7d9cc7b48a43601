/*
 * Tests who is asked about a link and how a posted reply is confirmed. The resolution is built
 * once, with a GitLab instance that covers one address prefix and a document client for Lark. The
 * context's send echoes its endpoint and data unless a test has queued an answer, so the shape of
 * a result shows which way was taken. Document addresses and reply listings are also tested
 * directly, without the resolution.
 */
import { describe, expect, test } from 'vitest';
import type { DocumentClient } from '../../contracts/artifacts/document-client.js';
import type { ReplyManifest } from '../../contracts/bridge.js';
import { artifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import type { PostedReply } from '../../host/artifacts/reply-receipts.js';
import { createArtifactResolution, type ArtifactContext } from './artifact-resolution.js';
import { resolveDocumentArtifact, verifyDocumentReply } from './document-artifacts.js';

const own = 'https://git.example.test/';
const context = (answers: unknown[] = []): ArtifactContext => ({
  scope: '',
  epoch: 1,
  statePath: '',
  assertCurrent: () => {},
  owner: { lark: { appId: 'cli_a', secret: 'secret' } } as ArtifactContext['owner'],
  // Queued answers go out first, one for each call. The echo after that lets a test read which
  // endpoint was asked and for what purpose.
  send: async (endpoint, data) => answers.shift() ?? { asked: endpoint, ...(data as object) },
});

const documents: DocumentClient = {
  provider: 'lark',
  tenant: async () => 'tenant',
  request: async () => ({ items: [] }),
  locate: async () => ({ kind: 'bitable', externalId: 'lark:bitable:token' }),
  metadata: async () => ({ url: 'https://acme.larksuite.com/base/token' }),
};

const { resolve, verify } = createArtifactResolution(() => ({
  gitlab: {
    // The slash that ends the prefix matters: without it, a longer host name with the same
    // beginning would be covered too.
    covers: (_owner, url) => url.startsWith(own),
    resolve: async () => ({ object: artifactIdentity('gitlab', 'merge_request', '1_2', own) }),
    verify: async () => ({ native_id: 'own' }),
  },
  // The Lark client is handed out whatever the link, and a Feishu address must still fail as not
  // configured.
  documents: () => documents,
}));

// A string in the second column is the expected failure, an object the expected part of the
// result. The last row has a host that merely begins with a Feishu name, so it has to be treated
// like an ordinary link and go to the service.
test.each([
  ['https://github.com/a/b/pull/1', { asked: '/api/v1/artifact-bindings/resolve', purpose: 'bind' }],
  ['https://gitlab.com/a/b/-/merge_requests/1', { asked: '/api/v1/artifact-bindings/resolve' }],
  [`${own}a/b/-/merge_requests/2`, { object: { provider: 'gitlab', native_id: '1_2' } }],
  ['https://git.other.test/a/b/-/merge_requests/2', 'gitlab_instance_not_configured'],
  ['https://acme.larksuite.com/base/token', { tenant_key: 'tenant', locally_verified: true }],
  ['https://acme.feishu.cn/docx/token', 'feishu_not_configured'],
  ['https://feishu.cn.example.com/docx/token', { asked: '/api/v1/artifact-bindings/resolve' }],
])('%s is asked about where somebody knows', async (url, expected) => {
  const found = resolve(context(), url, 'bind');
  if (typeof expected === 'string') await expect(found).rejects.toThrow(expected);
  else expect(await found).toMatchObject(expected);
});

describe('a document', () => {
  const at = (query: string) => resolveDocumentArtifact(documents, `https://acme.larksuite.com/base/token${query}`);

  test('is bound as a whole, and the place in its address is kept', async () => {
    // Table, view and fragment end up in the location. The from parameter is dropped, and the url
    // loses its whole query, so links to different tables still name the same document.
    const { object } = await at('?table=tbl1&view=vew2&from=chat#part-3');
    expect(object).toEqual({
      ...artifactIdentity('lark', 'bitable', 'token'),
      url: 'https://acme.larksuite.com/base/token',
      location: { table: 'tbl1', view: 'vew2', anchor: 'part-3' },
    });
    // Two values for one parameter leave open which place is meant, so the address is refused.
    await expect(at('?table=1&table=2')).rejects.toThrow('artifact_location_invalid');
  });

  const manifest = { object: artifactIdentity('lark', 'docx', 'token') } as ReplyManifest;
  const reply = { kind: 'document_reply', parent_id: '7', native_id: '99' } as PostedReply;
  const more = (page_token: string) => ({ items: [{ reply_id: '1' }], has_more: true, page_token });

  // The wanted reply is 99. The first row finds it on the third page, after tokens a and b; the
  // second reaches the end without it. The third is given token a twice, which would ask for the
  // same page forever, so it must fail.
  test.each([
    ['on a later page', [more('a'), more('b'), { items: [{ reply_id: '99' }], has_more: false }], undefined],
    ['nowhere', [more('a'), { items: [], has_more: false }], 'reply_receipt_not_found'],
    ['in a listing that goes in circles', [more('a'), more('a')], 'feishu_incomplete_page'],
  ])('has a reply %s', async (_name, pages, failure) => {
    const paths: string[] = [];
    const request = async (path: string) => {
      paths.push(path);
      // Pages come in the order of the calls, whatever path was asked for, so the recorded paths
      // need a check of their own.
      return pages[paths.length - 1];
    };
    const found = verifyDocumentReply({ request }, manifest, reply);
    if (failure) return expect(found).rejects.toThrow(failure);
    expect(await found).toBe(reply);
    const list = '/drive/v1/files/token/comments/7/replies?file_type=docx&page_size=100';
    expect(paths).toEqual([list, `${list}&page_token=a`, `${list}&page_token=b`]);
  });
});

test('a reply is looked for where it was posted, and only there', async () => {
  const posted = { kind: 'issue_comment', parent_id: '', native_id: '99' } as PostedReply;
  const object = { ...artifactIdentity('github', 'pull_request', 1), title: '', url: 'https://github.com/a/b/pull/1' };
  // The reply ids are the same but the pull request is 2 instead of 1: a matching comment alone
  // must not be enough.
  const another = { object: artifactIdentity('github', 'pull_request', 2), ...posted };
  const manifest = { object } as ReplyManifest;
  expect(await verify(context([{ object, ...posted }]), manifest, posted)).toMatchObject(posted);
  await expect(verify(context([another]), manifest, posted)).rejects.toThrow('reply_receipt_mismatch');
  // This object has no native id, so repository and pull request number have to match. Here the
  // repository agrees, but 2 is not 1.
  const older = { object: { provider: 'github' }, repository_id: '5', pr_number: 1 } as ReplyManifest;
  await expect(verify(context([{ repository_id: '5', pr_number: 2 }]), older, posted)).rejects.toThrow('mismatch');
  const instance = artifactIdentity('gitlab', 'merge_request', '1_2', own);
  // Nothing is queued, so an answer from send would contain the echoed endpoint. The exact match
  // shows that the instance's own verify gave the result.
  expect(await verify(context(), { object: instance } as ReplyManifest, posted)).toEqual({ native_id: 'own' });
});

/*
 * Decides who is asked about the address of an artifact and about a posted reply: the user's own
 * GitLab instance, a client for Feishu or Lark documents, or the hosted service for the rest. Both
 * operations first check that the account is still current and then take the first branch that
 * matches, so the order of the branches is part of the rule. The platforms are fetched anew at
 * each use, and nothing is kept between calls.
 */
import type { AccountContext } from '../../contracts/account.js';
import type { DocumentClient } from '../../contracts/artifacts/document-client.js';
import type { ReplyManifest } from '../../contracts/bridge.js';
import { Failure } from '../../contracts/failure.js';
import type { ProfileView } from '../../contracts/profile.js';
import { documentProvider } from '../../domain/sources/feishu/provider.js';
import { publicGitlab } from '../../domain/sources/gitlab/merge-requests.js';
import type { PostedReply, VerifyReply } from '../../host/artifacts/reply-receipts.js';
import type { ResolvedArtifact } from './binding-requests.js';
import { resolveDocumentArtifact, verifyDocumentReply } from './document-artifacts.js';

/**
 * documentClient looks up the provider's name as a key in here, so feishu and lark have to stay in
 * the list.
 */
type ArtifactOwner = Pick<
  ProfileView,
  'baseURL' | 'spaceId' | 'accountId' | 'deviceId' | 'feishu' | 'lark' | 'gitlab' | 'integration'
>;

/** One agent's operation: its account, as long as that stays the same, and the little it may ask of the service. */
export interface ArtifactContext extends Pick<AccountContext<ArtifactOwner>, 'owner' | 'scope' | 'epoch'> {
  readonly statePath: string;
  assertCurrent(): void;
  send(endpoint: string, data?: unknown): Promise<any>;
}

/** Platforms that this computer asks itself, with the user's own credentials. */
export interface ArtifactPlatforms {
  gitlab: {
    /** Whether one of the user's instances has this merge request. */
    covers(owner: ArtifactOwner, url: string): boolean;
    resolve(context: ArtifactContext, url: string): Promise<ResolvedArtifact>;
    verify(context: ArtifactContext, manifest: ReplyManifest, operation: PostedReply): ReturnType<VerifyReply>;
  };
  documents(context: ArtifactContext, provider: DocumentClient['provider']): DocumentClient;
}

/** Finds out what lies at an address, and whether a reply is really there: each with whoever can know. */
export function createArtifactResolution(platforms: () => ArtifactPlatforms) {
  // Refuses before a client is made if the profile holds no secret for the provider. Lark gets the
  // same code as Feishu.
  function documentClient(context: ArtifactContext, provider: DocumentClient['provider']): DocumentClient {
    if (!context.owner[provider]?.secret) throw new Failure('feishu_not_configured');
    return platforms().documents(context, provider);
  }

  async function resolve(context: ArtifactContext, url: string, action: 'bind' | 'disable'): Promise<ResolvedArtifact> {
    context.assertCurrent();
    const { gitlab } = platforms();
    // Has to come before the next check, which knows nothing of the user's instances and would
    // refuse a merge request on a configured one too.
    if (gitlab.covers(context.owner, url)) return gitlab.resolve(context, url);
    if (isForeignGitlab(url)) throw new Failure('gitlab_instance_not_configured');
    const provider = documentProvider(url);
    if (provider) return resolveDocumentArtifact(documentClient(context, provider), url);
    // For a disable this is false, and spreading false adds no key, so the service gets the
    // address alone.
    const purpose = action === 'bind' && { purpose: 'bind' };
    return context.send('/api/v1/artifact-bindings/resolve', { url, ...purpose }) as Promise<ResolvedArtifact>;
  }

  async function verify(
    context: ArtifactContext,
    manifest: ReplyManifest,
    operation: PostedReply,
  ): ReturnType<VerifyReply> {
    context.assertCurrent();
    const { object, page_id, property_id } = manifest;
    // The comparison includes the scheme. Merge requests on the public instance go on to the
    // service, as pull requests do.
    if (object.provider === 'gitlab' && object.instance !== `https://${publicGitlab}`) {
      return platforms().gitlab.verify(context, manifest, operation);
    }
    if (object.provider === 'feishu' || object.provider === 'lark') {
      return verifyDocumentReply(documentClient(context, object.provider), manifest, operation);
    }
    const asked = { url: object.url, ...operation, page_id, property_id };
    const answer = await context.send('/api/v1/artifact-bindings/reply', asked);
    // The account can change while the request is on its way, and an answer meant for the former
    // one must not become a receipt.
    context.assertCurrent();
    // Manifests from before there were identities name the pull request.
    const same =
      object.identity_version === 1
        ? answer.object?.externalId === object.externalId
        : answer.repository_id === manifest.repository_id && answer.pr_number === manifest.pr_number;
    // With an older manifest both parts have to agree: the same repository with pull request 8 in
    // place of 7 is refused.
    if (!same) throw new Failure('reply_receipt_mismatch');
    return answer;
  }

  return { resolve, verify };
}

function isForeignGitlab(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { hostname, pathname } = new URL(address);
  return hostname !== publicGitlab && pathname.includes('/-/merge_requests/');
}

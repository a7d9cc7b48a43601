import type { ArtifactBinding } from '../../../contracts/artifacts/artifact-bindings.js';
import { Failure } from '../../../contracts/failure.js';
import type { Frozen, GitlabConnection, ProfileView } from '../../../contracts/profile.js';
import { gitlabInstance } from '../../artifacts/artifact-identity.js';

export type Connection = Frozen<GitlabConnection>;

/** The host that the hosted service watches. */
export const publicGitlab = 'gitlab.com';

interface GitlabLocation {
  instance: string;
  /** Groups and project. */
  repo: string;
  /** Empty for a project's own address. */
  number: string;
}

/** Where an address lies within an instance: a merge request, or on request a project. */
export function gitlabLocation(address: unknown, given: string, mergeRequest = true): GitlabLocation {
  const instance = gitlabInstance(given);
  const url = typeof address === 'string' && URL.canParse(address) ? new URL(address) : undefined;
  const place = url && !url.username && !url.password ? url.origin + url.pathname : '';
  const form = mergeRequest ? /^\/(.+?)\/-\/merge_requests\/([1-9][0-9]*)\/?$/ : /^\/(.+?)\/?$/;
  const [, repo = '', number = ''] =
    (place.startsWith(`${instance}/`) && form.exec(place.slice(instance.length))) || [];
  const isProject = /^[\w.-]+(?:\/[\w.-]+)+$/.test(repo) && !repo.split('/').some((part) => /^\.\.?$/.test(part));
  if (!isProject) throw new Failure('invalid_gitlab_url');
  return { instance, repo, number };
}

/** The user's instance on which a merge request lies. One below a path comes before one at the root of its host. */
export function gitlabCredentials(owner: Pick<ProfileView, 'gitlab'> | null, address: string): Connection | undefined {
  const holds = ({ instance }: Connection) => {
    try {
      return Boolean(gitlabLocation(address, instance));
    } catch {
      return false;
    }
  };
  const [nearest] = Object.values(owner?.gitlab ?? {})
    .filter(holds)
    .sort((a, b) => b.instance.length - a.instance.length);
  return nearest;
}

/** A merge request that is watched from here, and with whose eyes. */
export interface WatchedMergeRequest {
  binding: ArtifactBinding;
  connection: Connection;
}

/** Those that the same GitLab user has bound: another one may see other things. */
export function watchedMergeRequests(
  owner: Pick<ProfileView, 'gitlab'>,
  bindings: readonly ArtifactBinding[],
): WatchedMergeRequest[] {
  return bindings.flatMap((binding) => {
    const { object, origin, tenant_key } = binding;
    const own =
      object.provider === 'gitlab' && object.instance !== `https://${publicGitlab}` && origin.status === 'verified';
    const connection = own ? gitlabCredentials(owner, object.url) : undefined;
    return connection?.enabled && connection.account_id === tenant_key ? [{ binding, connection }] : [];
  });
}

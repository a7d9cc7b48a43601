import type { ArtifactPlatforms } from '../../lib/application/artifacts/artifact-resolution.js';
import * as standIn from '../../stand-ins/index.js';
import type { Collections, SourceNeeds } from './needs.js';

/** Merge requests on the user's own GitLab. */
export function composeGitlab({ ground }: SourceNeeds) {
  const receiver = standIn.createGitlabReceiver();
  const configuration = standIn.createGitlabConfiguration();
  const artifacts: ArtifactPlatforms['gitlab'] = {
    covers: (owner, url) => Boolean(receiver.credentials(owner, url)),
    resolve: receiver.resolve,
    verify: receiver.verify,
  };

  return {
    receiver,
    artifacts,
    configure: configuration.execute,
    /** Whether the address lies under an enabled instance of the account. */
    underEnabled: (address: string) => Boolean(receiver.credentials(ground.profile(), address)?.enabled),
    start() {},
    stop: receiver.stop,
  } satisfies Collections & Record<string, unknown>;
}

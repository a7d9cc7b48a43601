/*
 * Connects the account's GitLab instances to the application in three ways: a receiver that
 * watches merge requests, a configuration that changes the credentials, and the lookups agents use
 * to bind a merge request or verify a reply. The receiver and the agent lookups work from
 * credentials in the profile, and requests end with the application. Changing the configuration
 * runs as a named operation that can stop the receiver and resume collection. The receiver starts
 * only when the service supports it.
 */
import type { ArtifactContext, ArtifactPlatforms } from '../../lib/application/artifacts/artifact-resolution.js';
import { createGitlabConfiguration } from '../../lib/application/sources/gitlab/configuration.js';
import { resolveGitlabMR, verifyGitlabReply } from '../../lib/application/sources/gitlab/merge-request.js';
import { createGitlabReceiver } from '../../lib/application/sources/gitlab/receiver.js';
import { gitlabRequest } from '../../lib/clients/sources/gitlab/gitlab-client.js';
import { Failure } from '../../lib/contracts/failure.js';
import { createSteadyClock, systemTimers } from '../../lib/contracts/time.js';
import { gitlabCredentials } from '../../lib/domain/sources/gitlab/merge-requests.js';
import { assertSecureStorage } from '../../lib/host/secure-storage.js';
import { createSourceState, sourceStateFile } from '../../lib/host/sources/source-state.js';
import { listArtifactBindings } from '../../lib/repositories/artifacts/artifact-store.js';
import type { Source, SourceNeeds } from './needs.js';

/** Merge requests on the user's own GitLab. */
export function composeGitlab({ ground, accounts, reception, watched }: SourceNeeds) {
  const { places, secureStorage, operations, publish, log } = ground;
  const { account, contexts } = accounts;

  const receiver = createGitlabReceiver({
    getProfile: watched,
    ...createSourceState({
      // The provider name keeps this state apart from the other sources of the same account.
      file: (owner) => sourceStateFile(places.root(), owner, 'reference', 'gitlab'),
      secureStorage,
      available: () => assertSecureStorage(secureStorage, ground.platform),
      invalidVersion: 'gitlab_local_state_version',
      log,
    }),
    send: accounts.authenticatedRequest,
    // Lists only the GitLab bindings recorded for this device, read from the owner's own state
    // path.
    bindings: (owner) => listArtifactBindings(places.statePath(owner), owner.deviceId, { provider: 'gitlab' }),
    request: gitlabRequest,
    changed: () => publish('connections.changed'),
    log,
    timers: systemTimers,
    now: Date.now,
    steady: createSteadyClock(),
  });
  const configuration = createGitlabConfiguration({
    captureContext: () => contexts.capture((profile) => profile.gitlab),
    // Joins the caller's signal with the end of the application, so either can cut the request
    // short.
    request: (credentials, path, signal) =>
      gitlabRequest(credentials, path, { signal: accounts.untilQuit('reads', signal) }),
    // Runs under the operation name 'gitlab-configuration', so the application's operations know
    // that a change is under way.
    withChange: (task) => operations.run('gitlab-configuration', {}, task),
    collector: {
      state: () => receiver.publicState(account.require()),
      stop: receiver.stop,
      // Resuming goes through the main receiver's local collection instead of starting this
      // receiver directly, which leaves the capability check in start in charge.
      resume: () => reception.receiver.startLocalCollection(),
    },
    save: account.update,
    changed: () => publish('connections.changed'),
  });

  /** The instance as an agent may ask it, as long as the account stays the same and the application runs. */
  function instanceFor(context: ArtifactContext, url: string, onTime?: (time: number) => void) {
    // An address without credentials and one whose instance is switched off end in the same
    // failure, before any request is sent.
    const connection = gitlabCredentials(context.owner, url);
    if (!connection?.enabled) throw new Failure('gitlab_instance_not_enabled');
    const ask = async (path: string) => {
      const answer = await gitlabRequest(connection, path, { signal: accounts.untilQuit('reads'), onTime });
      // The account may change while the request is under way. Checking here keeps an answer
      // fetched with the old credentials from being used afterwards.
      context.assertCurrent();
      return answer as unknown;
    };
    return { connection, ask };
  }
  const mergeRequests: ArtifactPlatforms['gitlab'] = {
    // True for a disabled instance as well, since only the existence of credentials counts. Such
    // an address is claimed here and then refused by resolve with gitlab_instance_not_enabled,
    // unlike underEnabled, which reports false for it.
    covers: (owner, url) => Boolean(gitlabCredentials(owner, url)),
    async resolve(context, url) {
      // Filled in by the requests that resolving makes, so it must be read after that wait. When
      // several answers report a time, the last one stays; when none does, it remains undefined.
      let bound_at: number | undefined;
      const { connection, ask } = instanceFor(context, url, (time) => (bound_at = time));
      const object = await resolveGitlabMR(connection, url, ask);
      return { object, tenant_key: connection.account_id, bound_at };
    },
    async verify(context, manifest, operation) {
      // The address comes from the manifest, so the reply is checked against the instance that
      // holds the bound object. No time is collected here.
      const { connection, ask } = instanceFor(context, manifest.object.url);
      return verifyGitlabReply(connection, manifest, operation, ask);
    },
  };

  return {
    receivers: { gitlab: receiver },
    artifacts: { gitlab: mergeRequests },
    configure: configuration.execute,
    /** Whether the address lies under an enabled instance of the account. */
    underEnabled: (address: string) => Boolean(gitlabCredentials(ground.profile(), address)?.enabled),
    start(capabilities) {
      // Strictly version 1: null capabilities or any other version leave the receiver stopped.
      if (capabilities?.gitlabReferenceVersion === 1) receiver.start();
    },
    stop: receiver.stop,
  } satisfies Source & Record<string, unknown>;
}

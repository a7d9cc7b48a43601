import { Failure } from '../lib/contracts/failure.js';
import { nothing, nothingAsync, notYet } from './not-yet.js';

/** Feishu, Lark, self-managed GitLab, website reviews and the notifications of this computer. */

export const createPlatformAuthorizationService = () => ({ execute: notYet, start: nothing, stop: nothingAsync });
export const localCollections = { start: nothing, stop: nothingAsync };
export const createGitlabConfiguration = () => ({ execute: notYet });
/** An enabled one would admit plain HTTP links to its instance. */
export const gitlabCredentials = (..._args: unknown[]): { enabled: boolean } | undefined => undefined;
export const notificationReaders = {
  sources: { 'mac-notifications': notYet, 'iphone-notifications': notYet },
  failure: (_error: unknown): string => 'read_failed',
};
/** What the platform calls the account's app. */
export const receiverApplicationName = (..._args: unknown[]): undefined => undefined;
/** No address is a share. */
export const parseMacShare = (_address: string): null => null;
/** Artifacts that only the user's own credentials reach. */
export const artifactPlatforms = {
  gitlab: { covers: () => false, resolve: notYet, verify: notYet },
  documents(): never {
    throw new Failure('not_available_yet');
  },
};
export const createBrowserReviews = () => ({
  list: async () => [],
  manage: notYet,
  plugin: notYet,
});

import { nothing, nothingAsync, notYet } from './not-yet.js';

/** Feishu, Lark, self-managed GitLab and the notifications of this computer. */

export const createGitlabConfiguration = () => ({ execute: notYet });
export const createGitlabReceiver = () => ({
  start: nothing,
  stop: nothingAsync,
  publicState: async () => ({}),
  /** An enabled one would admit plain HTTP links to its instance. */
  credentials: (..._args: unknown[]): { enabled: boolean } | undefined => undefined,
  resolve: notYet,
  verify: notYet,
});
export const notificationReaders = {
  sources: { 'mac-notifications': notYet, 'iphone-notifications': notYet },
  failure: (_error: unknown): string => 'read_failed',
};
/** No address is a share. */
export const parseMacShare = (_address: string): null => null;

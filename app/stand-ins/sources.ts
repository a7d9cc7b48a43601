import { nothing, nothingAsync, notYet } from './not-yet.js';

/** Feishu, Lark, self-managed GitLab, website reviews and the notifications of this computer. */

export const createPlatformAuthorizationService = () => ({ execute: notYet, start: nothing, stop: nothingAsync });
export const createGitlabConfiguration = () => ({ execute: notYet });
/** An enabled one would admit plain HTTP links to its instance. */
export const gitlabCredentials = (..._args: unknown[]): { enabled: boolean } | undefined => undefined;
/** No address is a share. */
export const parseMacShare = (_address: string): null => null;
export const createBrowserReviews = () => ({ list: notYet, manage: notYet, fromConversation: notYet });

import { nothing, nothingAsync, notYet } from './not-yet.js';

/** Feishu, Lark, self-managed GitLab, website reviews and the notifications of this computer. */

export const createPlatformAuthorizationService = () => ({ execute: notYet, start: nothing, stop: nothingAsync });
export const createGitlabConfiguration = () => ({ execute: notYet });
export const createBrowserReviews = () => ({ list: notYet, manage: notYet, fromConversation: notYet });

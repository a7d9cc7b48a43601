import { notYet } from './not-yet.js';

/** The notifications of this computer, and what is shared on it. */

export const notificationReaders = {
  sources: { 'mac-notifications': notYet, 'iphone-notifications': notYet },
  failure: (_error: unknown): string => 'read_failed',
};
/** No address is a share. */
export const parseMacShare = (_address: string): null => null;

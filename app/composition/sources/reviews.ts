import * as standIn from '../../stand-ins/index.js';
import type { RequestHandlers } from '../../window-bridge/registry.js';
import type { SourceNeeds } from './needs.js';

/** Websites that people review for a conversation. */
export function composeReviews(_needs: SourceNeeds) {
  const { list, manage, plugin } = standIn.createBrowserReviews();

  return {
    list,
    /** What agents ask. */
    plugin,
    requests: { browserReviews: manage } satisfies Partial<RequestHandlers>,
  };
}

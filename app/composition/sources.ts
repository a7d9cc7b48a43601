import type { ProfileView } from '../lib/contracts/profile.js';
import type { RequestHandlers } from '../window-bridge/registry.js';
import { composeDocuments } from './sources/documents.js';
import { composeGitlab } from './sources/gitlab.js';
import type { Collections, SourceNeeds } from './sources/needs.js';
import { composeReviews } from './sources/reviews.js';

/** Platforms that this computer watches itself, and website reviews: each source has a file of its own. */
export function composeSources(given: Omit<SourceNeeds, 'collections' | 'watched'>) {
  const collections: Collections = {
    start(capabilities) {
      // The change starts them when it has ended.
      if (!given.ground.operations.platformBusy) watching.forEach((source) => source.start(capabilities));
    },
    stop: async () => void (await Promise.all(watching.map((source) => source.stop()))),
  };
  const needs: SourceNeeds = { ...given, collections, watched };
  const documents = composeDocuments(needs);
  const gitlab = composeGitlab(needs);
  const reviews = composeReviews(needs);
  const watching: Collections[] = [documents, gitlab];

  function watched(): ProfileView | null {
    const { ground, accounts, reception } = given;
    const { profile, error } = accounts.account;
    const { bridge, stopping, receivingFailure } = reception.receiver;
    const receiving = bridge !== null && !stopping && !receivingFailure && !profile?.paused;
    const reachable = accounts.session.state.connected && !ground.operations.connectionBusy && !error;
    return receiving && reachable ? profile : null;
  }

  return {
    collections,
    documents,
    gitlab,
    reviews,
    artifacts: { gitlab: gitlab.artifacts, documents: documents.artifacts },
    /** Their states, for the window. */
    receivers: { ...documents.receivers, gitlab: gitlab.receiver },
    status: documents.status,
    requests: { ...documents.requests, ...reviews.requests } satisfies Partial<RequestHandlers>,
  };
}

export type Sources = ReturnType<typeof composeSources>;

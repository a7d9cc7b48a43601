import type { RequestHandlers } from '../window-bridge/registry.js';
import { composeDocuments } from './sources/documents.js';
import { composeGitlab } from './sources/gitlab.js';
import type { Collections, SourceNeeds } from './sources/needs.js';
import { composeReviews } from './sources/reviews.js';

/** Platforms that this computer watches itself, and website reviews: each source has a file of its own. */
export function composeSources(given: Omit<SourceNeeds, 'collections'>) {
  const collections: Collections = {
    start: (capabilities) => watching.forEach((source) => source.start(capabilities)),
    stop: async () => void (await Promise.all(watching.map((source) => source.stop()))),
  };
  const needs: SourceNeeds = { ...given, collections };
  const documents = composeDocuments(needs);
  const gitlab = composeGitlab(needs);
  const reviews = composeReviews(needs);
  const watching: Collections[] = [documents, gitlab];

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

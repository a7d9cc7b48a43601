import type { Capabilities } from '../lib/contracts/account.js';
import type { ProfileView } from '../lib/contracts/profile.js';
import { joined } from './joined.js';
import { composeFeishu } from './sources/feishu.js';
import { composeGitlab } from './sources/gitlab.js';
import type { Collections, SourceNeeds } from './sources/needs.js';
import { composeReviews } from './sources/reviews.js';

/** What a source does that says nothing else. */
const silent = {
  start(_capabilities: Capabilities | null) {},
  async stop() {},
  status: () => ({}),
  artifacts: {},
  receivers: {},
  requests: {},
};

/** Platforms that this computer watches itself, and website reviews: each source has a file of its own. */
export function composeSources(given: Omit<SourceNeeds, 'collections' | 'watched'>) {
  const collections: Collections = {
    start(capabilities) {
      // The change starts them when it has ended.
      if (!given.ground.operations.platformBusy) all.forEach((source) => source.start(capabilities));
    },
    stop: async () => void (await Promise.all(all.map((source) => source.stop()))),
  };
  const needs: SourceNeeds = { ...given, collections, watched };
  const sources = { feishu: composeFeishu(needs), gitlab: composeGitlab(needs), reviews: composeReviews(needs) };
  const all = Object.values(sources).map((source) => ({ ...silent, ...source }));

  function watched(): ProfileView | null {
    const { ground, accounts, reception } = given;
    const { profile, error } = accounts.account;
    const { bridge, stopping, receivingFailure } = reception.receiver;
    const receiving = bridge !== null && !stopping && !receivingFailure && !profile?.paused;
    const reachable = accounts.session.state.connected && !ground.operations.connectionBusy && !error;
    return receiving && reachable ? profile : null;
  }

  return {
    ...sources,
    collections,
    artifacts: joined(...all.map(({ artifacts }) => artifacts)),
    receivers: joined(...all.map(({ receivers }) => receivers)),
    status: () => joined(...all.map(({ status }): ReturnType<typeof status> => status())),
    requests: joined(...all.map(({ requests }) => requests)),
  };
}

export type Sources = ReturnType<typeof composeSources>;

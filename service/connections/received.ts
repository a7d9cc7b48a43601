/*
 * Connects a platform without the browser questions, and explains why feedback at an address would
 * go unheard. Both work on the account alone: the first changes its connections, the second only
 * reads them.
 */
import type { Connection } from '../../app/lib/contracts/sources/connections-state.js';
import type { Account } from '../store.js';
import { silenceAt, type CloudConnections } from './cloud.js';
import { connectCodeHost } from './code-hosts.js';
import { connect } from './connected.js';
import { connectGithub, tracksGithub } from './github.js';
import { connectNotion } from './notion.js';

/** As if the user had said yes in the browser, with the first choice everywhere. */
export function connectPlatform(account: Account, platform: string): void {
  if (platform === 'github') connectGithub(account);
  else if (platform === 'gitee' || platform === 'gitlab') connectCodeHost(account, platform);
  else if (platform === 'notion') connectNotion(account);
  else connect(account, platform);
}

/** Why feedback at this address reaches nobody, or ''. */
export function silenceOf(account: Account, platform: string, url: string): string {
  // The lazy group keeps GitLab's "-" out of the name: "acme/app/-/merge_requests/3" gives
  // "acme/app". An address of another shape gives ''.
  const [, repository = ''] =
    /^https:\/\/[^/]+\/(.+?)\/(-\/)?(pulls?|issues|releases|merge_requests)\//.exec(url) ?? [];
  const connections = (account.connections ?? {}) as CloudConnections;
  const untracked = 'its repository isn’t tracked under Integrations';
  // An account with its own GitHub state is judged by that alone, before the general connections
  // are looked at.
  if (platform === 'github' && account.github) return tracksGithub(account.github, repository) ? '' : untracked;
  const { connected, repositories } = (connections[platform] ?? {}) as Connection;
  // No repository list means no restriction, but an empty list tracks nothing.
  const isTracked = !repositories || repositories.some(({ repo, enabled }) => enabled && repo === repository);
  return connected && !isTracked ? untracked : silenceAt(connections, platform, url);
}

import type { AccountSummary, Capabilities, Usage } from './account.js';
import type { EventDetail, EventList } from './artifacts/event-views.js';
import type { Dispatch, SignalSource } from './bridge.js';
import type { DeliveryMode } from './reception/receiving.js';
import type { SignalRecord } from './reception/signals.js';
import type { RuntimeAnswers } from './runtimes/connections.js';
import type { DiscoveredRepositories } from './sources/code-hosts.js';
import type { ConnectionsState, LocalGitlab } from './sources/connections-state.js';
import type { DesktopConnectionRows } from './sources/desktop-connections.js';
import type { GithubInstallations, GithubSignalSettings } from './sources/github.js';
import type { ReviewAnswers } from './sources/reviews.js';

/** What each path of the service answers. Some of them are answered on this computer. */
export interface ServiceAnswers
  extends DesktopConnectionRows, Record<`/api/v1/${SignalSource}-signals`, Page<SignalRecord>> {
  '/api/v1/account': AccountSummary;
  '/api/v1/capabilities': Capabilities;
  '/api/v1/delivery-mode': DeliveryMode;
  '/api/v1/dispatches': Page<Dispatch>;
  /** Asked with a `GitlabInput`, or with nothing for the state alone. */
  '/api/v1/connections/gitlab/local': LocalGitlab;
  '/api/v1/device-state': { device?: { enabled?: boolean } };
  '/api/v1/events': EventList;
  [list: `/api/v1/events?${string}`]: EventList;
  [event: `/api/v1/events/${string}`]: EventDetail;
  '/api/v1/state': ConnectionsState;
  '/api/v1/usage': Usage;
  [picture: `/api/v1/collaboration-signals/${string}/attachments/${string}`]: SignalPicture;
  [installations: `/api/v1/connections/github/discover?${string}`]: GithubInstallations;
  [repositories: `/api/v1/connections/gitee/discover?${string}`]: DiscoveredRepositories;
  [projects: `/api/v1/connections/gitlab/discover?${string}`]: DiscoveredRepositories;
  [subscription: `/api/v1/connections/${string}/repository`]: { configured?: boolean };
  '/api/v1/github-signals/settings': GithubSignalSettings;
  /** Where the user says yes to a platform. */
  [start: `/api/v1/connections/${string}/authorize`]: { url: string; id?: string };
  '/api/v1/connections/github/connect': { url: string };
  '/api/v1/connections/github/install': { url: string };
  '/api/collaboration/v1/device/summaries': ReviewAnswers['summaries'];
  '/api/collaboration/v1/device/recent': ReviewAnswers['recent'];
  '/api/collaboration/v1/device/events': ReviewAnswers['events'];
}

interface Page<Item> {
  items: Item[];
  hasMore: boolean;
}

/** Of a saved browser mark, as a data URL. */
export interface SignalPicture {
  data?: string;
  deleted?: boolean;
}

/** A path without a row above has an unknown answer. */
export type ServiceAnswer<Path extends string> = Path extends keyof ServiceAnswers ? ServiceAnswers[Path] : unknown;

/** How the window asks the service. About the agents, each action has its own answer. */
export interface AskService {
  <Action extends keyof RuntimeAnswers>(
    endpoint: '/api/v1/runtimes',
    data: { runtime: string; action: Action; [more: string]: unknown },
  ): Promise<RuntimeAnswers[Action]>;
  <Path extends string>(endpoint: Path, data?: unknown): Promise<ServiceAnswer<Path>>;
}

/** Each action has its own answer. */
export type AskByAction<Input extends { action: string }, Answers extends Record<Input['action'], unknown>> = <
  Given extends Input,
>(
  input: Given,
) => Promise<Answers[Given['action']]>;

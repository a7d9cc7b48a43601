import type { DeliveryMode } from '../reception/receiving.js';
import type { ReceivingScope } from './desktop-connections.js';

/** What "/api/v1/state" answers: the account's sources at the service, with those of this computer merged in. */
export interface ConnectionsState {
  /** By provider. */
  connections?: Record<string, Connection | null | undefined>;
  /** Of GitHub, by id. */
  repositories?: Record<string, GithubRepository>;
  /** By "id:" and the repository's id. */
  overrides?: Record<string, RepositoryOverride | null | undefined>;
  installations?: Record<string, { account?: string; suspended?: boolean }>;
  /** The application at GitHub, where the service has one. */
  github?: { id?: string | number };
  github_approval_pending?: boolean;
  feishu_source?: DocumentSource | null;
  lark_source?: DocumentSource | null;
  /** The Feishu and Lark documents that this computer watches. */
  documents?: Record<string, { last_error?: string }>;
  gitlab_local?: LocalGitlab | null;
  /** The people who may get reminders, by id. */
  contacts?: Record<string, { name?: string }>;
  default_contact?: string;
  notifications_enabled?: boolean;
  delivery?: DeliveryMode;
  /** How much the service keeps. */
  storage?: { historySeconds: number; historyItems: number; capacityBytes?: number };
}

/** Which members there are depends on the provider. */
export interface Connection {
  connected?: boolean;
  enabled?: boolean;
  ready?: boolean;
  status?: string;
  display_name?: string;
  account_id?: string;
  workspace_id?: string;
  email?: string;
  authorization?: { status?: string; login?: string; user_id?: string | number; reason?: string };
  accounts?: { suspended?: boolean }[];
  permissions?: Permission[];
  checked_at?: unknown;
  webhook_ready?: boolean;
  /** Of a code host. */
  repositories?: HostedRepository[];
  /** Older services tell less of them. */
  scopes?: Partial<ReceivingScope>[];
  /** Its authorization has ended. */
  needs_authorization?: boolean;
  /** The same at Gmail. */
  reauthorize?: boolean;
  auto_subscribe?: boolean;
  /** Of Gmail: some mail may have been missed. */
  history_gap?: boolean;
  /** What arrives of a workspace source. */
  comments?: boolean;
  status_updates?: boolean;
  /** Of Frame.io: whole projects can be chosen. */
  project_selection?: boolean;
}

export interface HostedRepository {
  id?: string;
  /** Owner and name. */
  repo?: string;
  url?: string;
  enabled?: boolean;
  status?: string;
}

export interface Permission {
  name: string;
  required?: boolean;
  status?: string;
}

interface GithubRepository {
  id: string | number;
  /** Owner and name. */
  repo?: string;
  account?: string;
  installation_id?: string | number;
  object?: { provider?: string };
}

interface RepositoryOverride {
  disabled?: boolean;
}

/** The user's own Feishu or Lark app, which reads comments. */
export interface DocumentSource {
  app_id?: string;
  status?: string;
  enabled?: boolean;
  connection?: string;
  display_name?: string;
  permissions?: Permission[];
  permissions_ready?: boolean;
  /** What the app asks the company's administrator for. */
  permission_manifest?: { scopes: { tenant: readonly string[]; user: readonly string[] } };
  /** The app's settings at the platform. */
  console_url?: string;
  transport?: 'websocket';
  last_event?: { status: string; at: number };
  last_notice?: { status: string; at: number };
  document_verified?: boolean;
  checked_at?: unknown;
  last_error?: string;
  error_message?: string;
}

/** The self-managed GitLab instances that this computer asks. */
export interface LocalGitlab {
  instances?: LocalGitlabInstance[];
  /** Merge requests; `last_poll` in Unix seconds. */
  tracked?: { url?: string; instance: string; last_poll?: number; error?: string }[];
  receiver_error?: string;
  /** The first of those above. */
  error?: string;
  poll_seconds?: number;
}

export interface LocalGitlabInstance {
  instance: string;
  account_id?: string;
  display_name?: string;
  version?: string;
  enabled?: boolean;
}

import type { DeliveryMode } from '../reception/receiving.js';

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
  email?: string;
  authorization?: { status?: string; login?: string };
  accounts?: { suspended?: boolean }[];
  permissions?: Permission[];
  checked_at?: unknown;
  webhook_ready?: boolean;
  repositories?: { enabled?: boolean; status?: string }[];
  scopes?: { state?: string; name?: string }[];
  /** Its authorization has ended. */
  needs_authorization?: boolean;
  /** The same at Gmail. */
  reauthorize?: boolean;
  auto_subscribe?: boolean;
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
  checked_at?: unknown;
  last_error?: string;
  error_message?: string;
}

/** The self-managed GitLab instances that this computer asks. */
export interface LocalGitlab {
  instances?: LocalGitlabInstance[];
  /** Merge requests. */
  tracked?: { instance: string; error?: string }[];
  receiver_error?: string;
}

export interface LocalGitlabInstance {
  instance: string;
  enabled?: boolean;
}

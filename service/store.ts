import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { JsonWebKey } from 'node:crypto';
import type { Dispatch, SignalSource } from '../app/lib/contracts/bridge.js';
import type { ServiceStatus } from '../app/lib/contracts/desktop-status.js';
import { systemCode } from '../app/lib/contracts/failure.js';
import type { SignalRecord } from '../app/lib/contracts/reception/signals.js';
import { atomicJSON } from '../app/lib/host/files.js';
import type { OpenPlatformApp } from './platforms/feishu/apps.js';
import type { Documents } from './platforms/feishu/documents.js';
import type { AppEvent } from './platforms/feishu/events.js';
import type { GitlabData } from './platforms/gitlab/index.js';
import type { PlatformMessage } from './platforms/feishu/messages.js';
import type { GithubConnection } from './connections/github.js';
import type { Binding, Reply } from './artifact-bindings.js';
import type { CommentReference } from './comment-references.js';
import type { ReviewRound } from './reviews/rounds.js';

/** Everything the service knows. It is plain JSON, so that a folder can keep it across restarts. */
export interface ServiceData {
  version: 1;
  /** Taken again after a restart: a signed-in desktop remembers the address. */
  port: number;
  spaceId: string;
  /** On top of what the service offers by itself. */
  capabilities: Record<string, unknown>;
  status: ServiceStatus;
  /** The id of the account that the browser is signed in to. */
  visitor: string;
  accounts: Account[];
  keys: Key[];
  devices: Device[];
  /** Of Feishu and Lark, by id. */
  apps?: Record<string, OpenPlatformApp>;
  appEvents?: AppEvent[];
  documents?: Documents;
  gitlab?: GitlabData;
  /** What these apps have written, oldest first. */
  messages?: PlatformMessage[];
}

export interface Account {
  user: { id: string; name: string; email: string; provider: string; avatarUrl: string };
  locale: 'en' | 'zh-CN';
  plan: string;
  membership: Record<string, unknown>;
  usage: { events: number };
  limits: { monthlyEvents: number };
  /** How many computers may be signed in at once; null for any number. */
  deviceLimit: number | null;
  deleted: boolean;
  /** By platform, but for GitHub. */
  connections?: Record<string, Record<string, unknown>>;
  github?: GithubConnection;
  bindings?: Binding[];
  replies?: Reply[];
  references?: CommentReference[];
  signals?: Signal[];
  tasks?: Task[];
  reviews?: ReviewRound[];
  defaultContact?: string;
  notificationsEnabled?: boolean;
  /** Where feedback is handed to agents: in the cloud, or by the computers themselves. */
  delivery?: { mode: 'cloud' | 'migrating' | 'local'; version: number };
  /** The phone may share to this account until then. */
  shareGrant?: { active: boolean; expiresAt: number };
  githubSignals?: { collaboration: boolean; updates: boolean; missing_permissions: string[] };
}

export interface Key {
  /** SHA-256 of the key, which itself is never kept. */
  hash: string;
  /** Names the key in signed proofs. */
  credential: string;
  account: string;
  /** Known once the computer has bound its route or resumed an earlier one. */
  device?: string;
}

export interface Device {
  id: string;
  account: string;
  enabled: boolean;
  /** Absent until the device has bound its route. */
  publicKey?: JsonWebKey;
  revoked?: boolean;
}

/** A piece of feedback that some computers of the account haven't fetched yet. */
export interface Signal {
  source: SignalSource;
  /** Ids of those computers. */
  waiting: string[];
  item: SignalRecord;
}

/** The same feedback for the conversation that made its artifact. */
export interface Task {
  device: string;
  /** The agent's, such as "openclaw". */
  runtime: string;
  status: 'offered' | 'received' | 'uncertain';
  item: Dispatch;
}

export interface Store {
  /** For what is no JSON. None: everything goes with the service. */
  readonly folder?: string;
  readonly data: ServiceData;
  /** Resolves when everything up to now is in the folder; at once without one. */
  save(): Promise<void>;
}

export async function openStore(folder?: string): Promise<Store> {
  if (!folder) return { data: newData(), save: async () => {} };
  const file = join(folder, 'service.json');
  const data = (await read(file)) ?? newData();
  let saved: Promise<void> = Promise.resolve();
  return {
    folder,
    data,
    save: () => (saved = saved.catch(() => {}).then(() => atomicJSON(file, data))),
  };
}

async function read(file: string): Promise<ServiceData | undefined> {
  const text = await readFile(file, 'utf8').catch((error: unknown) => {
    if (systemCode(error) === 'ENOENT') return undefined;
    throw error;
  });
  if (text === undefined) return undefined;
  const data = JSON.parse(text) as ServiceData;
  if (data.version !== 1) throw new Error(`${file} was written by another version of this service`);
  return data;
}

function newData(): ServiceData {
  const account = newAccount({ id: '1001', name: 'Mara Lindqvist', email: 'mara@example.com' });
  return {
    version: 1,
    port: 0,
    spaceId: 'local',
    capabilities: {},
    status: { phase: 'normal', version: 1, message: '', startsAt: null, endsAt: null },
    visitor: account.user.id,
    accounts: [account],
    keys: [],
    devices: [],
  };
}

export function newAccount(user: Partial<Account['user']> & { id: string }): Account {
  return {
    user: { name: `Person ${user.id}`, email: `${user.id}@example.com`, provider: 'github', avatarUrl: '', ...user },
    locale: 'en',
    plan: 'free',
    membership: { plan: 'free', acquisition: 'free', status: 'active', startsAt: null, expiresAt: null },
    usage: { events: 0 },
    limits: { monthlyEvents: 1000 },
    deviceLimit: null,
    deleted: false,
  };
}

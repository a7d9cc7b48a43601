import { reactive } from 'vue';
import type { AccountOverview, Capabilities, Usage } from '../../app/lib/contracts/account.js';
import type { EventLink } from '../../app/lib/contracts/artifacts/relationship-views.js';
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import type { IntegrationResult } from '../../app/lib/contracts/openclaw/integration.js';
import type { RulesPolicy } from '../../app/lib/contracts/openclaw/rules.js';
import type { Preferences } from '../../app/lib/contracts/preferences.js';
import type { UpdateState } from '../../app/lib/contracts/desktop/updates.js';
import type { ConnectionsState } from '../../app/lib/contracts/sources/connections-state.js';
import type { RecentItem } from './reads/feedback-order.js';

export type PageName =
  'home' | 'agents' | 'platforms' | 'notifications' | 'records' | 'relationships' | 'collaborations';

export type SettingsSection = '' | 'general' | 'account' | 'storage' | 'diagnostics' | 'support' | 'about';

export interface DiagnosticsRequest {
  task: string;
  /** What became of the delivery that it is about. */
  result: { status: string; error?: string; /** Unix seconds. */ updated?: number | null } | null;
  module: string;
}

export interface GithubFlow {
  scope: boolean;
  cancellation: boolean;
  wasAuthorized: boolean;
  userId?: unknown;
}

/** What belongs to one account, one login and one service; the status gate empties it when any of them changes. */
const accountFields = () => ({
  capabilities: {} as Partial<Capabilities>,
  snapshot: null as ConnectionsState | null,
  usage: null as Usage | null,
  account: null as AccountOverview | null,
  avatar: '',
  recent: [] as RecentItem[],
  /** An empty list means something only once it was read. */
  recentKnown: false,
  rules: null as RulesPolicy | null,
  /** By read name, while it runs. */
  loading: {} as Record<string, boolean>,
  /** By command or read name: the Chinese source text of what went wrong. */
  errors: {} as Record<string, string>,
  connectionsLoading: false,
  page: 'home' as PageName,
  /** The platform whose panel is open. */
  connection: '',
  agentTab: 'connection' as 'connection' | 'rules' | 'repair',
  settings: '' as SettingsSection,
  diagnosticsRequest: null as DiagnosticsRequest | null,
  pluginUpdateOpen: false,
  pluginUpdateResult: null as IntegrationResult | null,
  applicationUpdateOpen: false,
  selectedEvent: null as { id: string; entryID: string } | null,
  selectedTimelineEntry: null as EventLink | null,
  githubFlow: { scope: false, cancellation: false, wasAuthorized: false } as GithubFlow,
  receivingIntent: '' as '' | 'start' | 'stop' | 'reconnect',
});

const windowFields = () => ({
  locale: 'en',
  /** At the start and during maintenance most fields are missing. */
  status: {} as Partial<FullStatus>,
  prefs: { theme: 'system', sidebarCollapsed: false } as Partial<Preferences>,
  applicationUpdate: null as UpdateState | null,
  /** By command name, while it runs. */
  busy: {} as Record<string, boolean>,
  initialized: false,
  /** Kept by the connection state, which knows the account that it belongs to. */
  connectedPlatformOrder: [] as string[],
  /** Its `revision` says which login it was meant for. */
  collaborationSelection: null as { revision: number; id: string; feedback: string; open: boolean } | null,
  /** Counts the changes of account, login or service. */
  version: 0,
  /** Counts the status records that came in, also those with nothing new. */
  statusReads: 0,
});

export type WindowState = ReturnType<typeof accountFields> & ReturnType<typeof windowFields>;

/** The one record that every screen shows and every coordinator fills. */
export const createWindowState = (): WindowState => reactive({ ...windowFields(), ...accountFields() });

export const emptyAccountFields = (state: WindowState) => void Object.assign(state, accountFields());

export const isInMaintenance = ({ serviceStatus }: Pick<Partial<FullStatus>, 'serviceStatus'>) =>
  serviceStatus?.phase === 'maintenance';

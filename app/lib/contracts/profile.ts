import type { PendingRegistration } from './sources/receiver-apps.js';

/** The one record of the connected account: who, where, with which credential, and how this device is set up for it. */
export interface Profile {
  baseURL: string;
  key: string;
  spaceId: string;
  accountId?: string;
  mode: 'self' | 'official';
  deviceId: string;
  routePublicKey?: string;
  /** While true, the OpenClaw plugin must name the installation id kept in `integration`. */
  integrationFence?: boolean;

  agent?: string;
  agentVersion?: string;
  integration?: IntegrationRecord;
  runtimes?: Record<string, RuntimeManifest>;
  paused?: boolean;
  openClawPaused?: boolean;
  onboardingComplete?: boolean;
  setupPrepared?: boolean;
  dispatchVersion?: 0 | 1;
  accountLocale?: DisplayLocale;
  /** For the window, until the service has told it anew. */
  accountName?: string;
  feishu?: PlatformApp | null;
  lark?: PlatformApp | null;
  feishuRegistration?: PendingRegistration | null;
  larkRegistration?: PendingRegistration | null;
  /** By the SHA-256 of the instance's whole normalised address. */
  gitlab?: Record<string, GitlabConnection>;
  localNotificationContact?: string;

  /** Kept platform credentials are not restored while true. */
  localReset?: boolean;
  /** Reminder settings read as reset while true. */
  notificationsReset?: boolean;
}

export type DisplayLocale = 'en' | 'zh-CN';

export interface PlatformApp {
  appId: string;
  secret: string;
  openId?: string;
}

export interface GitlabConnection {
  instance: string;
  token: string;
  ca?: string;
  enabled: boolean;
  account_id?: string;
  display_name?: string;
  version?: string;
}

/** The plugin inside OpenClaw. */
export interface IntegrationRecord {
  installed: boolean;
  /** 2 for installations that this desktop understands. */
  version?: number;
  /** Also stands in the plugin's `connection.json`. */
  installationId?: string;
  installedAt?: string;
  /** The OpenClaw at that time. */
  hostVersion?: string;
  /** OpenClaw has the plugin enabled and allowed. */
  enabled?: boolean;
  /** OpenClaw hasn't confirmed that it runs this installation; `reloadIssue` is the code that tells why. */
  reloadRequired?: boolean;
  reloadIssue?: string | null;
  reloadWarning?: string | null;
  runtimeGeneration?: number;
  /** OpenClaw kept an installation whose later steps failed. The next one completes it. */
  installPersisted?: boolean;
  cliExitCode?: number;
  /** Nobody knows yet whether OpenClaw enabled the plugin. */
  activationPending?: boolean;
  /** The last operation left the installed copy in place. */
  reused?: boolean;
  /** Unix seconds. */
  configurationCheckedAt?: number;
  /** A conversation has reached the desktop through it. */
  verified?: boolean;
  connectionName?: string;
  connectionRemoved?: boolean;
  /** What an inspection found. Never stored. */
  error?: string;
  activationCheckError?: string;
  [more: string]: unknown;
}

/** One installation of a native runtime. Also lies as `manifest.json` in its own folder, for the Bridge. */
export interface RuntimeManifest {
  runtime: string;
  instanceId?: string;
  installationId?: string;
  service?: string;
  space?: string;
  root?: string;
  home?: string;
  profile?: string;
  codexSocket?: string;
  binary?: string;
  version?: string;
  pluginVersion?: string;
  launchCommand?: string;
  /** The desktop's executable at that time. It runs the plugin's scripts. */
  node?: string;
  /** `connection.json` in the root. */
  configFile?: string;
  /** The live plugin, `plugin` in the root if nothing is said. */
  pluginPath?: string;
  /** Set where all accounts of this desktop share the plugin. */
  pluginReleaseDirectory?: string;
  /** As it stands in the runtime's own settings. */
  hookCommand?: string;
  host?: string;
  installed?: boolean;
  enabled?: boolean;
  /** By connection kind. Installations made before there were connections have none. */
  connections?: Record<string, RuntimeConnection>;
  [more: string]: unknown;
}

/** One way in which conversations of an installation reach Tavirn. */
export interface RuntimeConnection {
  enabled?: boolean;
  verified?: boolean;
  /** Taken over from an installation that had no connections yet. It received before, so it counts as verified. */
  legacy?: boolean;
  /** By the user. The entry stays. */
  removed?: boolean;
  name?: string;
  binary?: string;
  version?: string;
}

export type Frozen<T> = T extends (infer Item)[]
  ? readonly Frozen<Item>[]
  : T extends object
    ? { readonly [Name in keyof T]: Frozen<T[Name]> }
    : T;

/** What every reader gets: frozen, and identical as long as nothing in it changed. */
export type ProfileView = Frozen<Profile>;
export type Manifest = Frozen<RuntimeManifest>;

/** A patch receives the newest view and returns the whole new record, reusing the members it leaves alone. */
export type ProfilePatch = (profile: ProfileView) => ProfileView;
export type UpdateProfile = (change: ProfilePatch, guard?: () => void) => Promise<void>;

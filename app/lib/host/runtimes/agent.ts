import type { Manifest } from '../../contracts/profile.js';
import type { ConnectionKind } from '../../contracts/runtimes/connections.js';
import type { Now } from '../../contracts/time.js';
import type { Road } from './driver/road.js';
import type { InstallerOptions } from './setup/installation.js';

/** The computer, as agents are looked for on it. */
export interface Computer {
  platform: NodeJS.Platform;
  /** The user's home folder. */
  home: string;
  environment: NodeJS.ProcessEnv;
  /** Gives what a command of an agent prints. */
  ask(binary: string, args: string[], limit: number): Promise<string>;
}

export interface Candidate {
  file: string;
  /** May lack a version, which for any other candidate is an error. */
  mayBeSilent?: boolean;
}

/** Where an executable is looked for: in terminals, in desktop applications, or in both. */
export interface Places extends Computer {
  source: 'any' | 'cli' | 'desktop';
  /** The agent's command in each folder of the search path. */
  terminal: readonly Candidate[];
  /** Files among the resources of desktop applications. */
  inApplications(names: readonly string[], resources: readonly string[]): Candidate[];
}

/** An environment in which an agent works. */
export interface Environment {
  home?: string;
  profile?: string;
  codexSocket?: string;
  /** When it stands for an installation that is there. */
  instanceId?: string;
}

export interface SetupNeeds {
  userHome: string;
  /** The application's own scripts. */
  scripts(): string;
  /** What agents get to see. */
  environment(): NodeJS.ProcessEnv;
  /** Soon after the user wants to quit. */
  ended(): AbortSignal;
}

export interface AgentSetup {
  install(options: InstallerOptions): Promise<Manifest>;
  /** Replaces its copies of the application's scripts, which an update leaves as they were. */
  renew?(manifest: Manifest): Promise<void>;
  /** Whether the agent's own settings still lead to the installation, and to the executable of today. */
  isWired?(manifest: Manifest, node: string): Promise<boolean>;
  /** Makes a running agent go on with the plugin that was just changed. */
  activate?(manifest: Manifest, kind: string): Promise<void>;
  /** Fails when the agent couldn't answer a connection check. */
  prepareCheck?(manifest: Manifest, kind: ConnectionKind): Promise<void>;
  /** Queues a message for a conversation that is `provenByMessage`. `code` is 0 when the agent has taken it. */
  queueMessage?(
    manifest: Manifest,
    kind: ConnectionKind,
    conversation: string,
    text: string,
  ): Promise<{ code: number }>;
}

export interface RoadNeeds {
  environment(): NodeJS.ProcessEnv;
  now: Now;
  wait(milliseconds: number): Promise<void>;
}

/** All that is particular to one agent on this computer. What holds on every computer stands in `AgentFacts`. */
export interface NativeAgent {
  /** Where its executable may be. The first that works counts. */
  candidates(places: Places): readonly Candidate[] | Promise<readonly Candidate[]>;
  /** Its version in the first line that `--version` prints, where it isn't written as usual. */
  versionIn?(line: string): string | undefined;
  /** What stands for its version when it was too slow to tell it, '' when it doesn't work. */
  versionWhenSlow?(computer: Computer, binary: string): Promise<string>;
  /** Where it keeps its configuration, unless that is always the same place. */
  home?(computer: Computer, binary: string): string | Promise<string>;
  /** Further homes that it has. */
  otherHomes?(userHome: string): Promise<Environment[]>;

  /** What runs first, in the folder of our plugin. */
  entry: string;
  /** Whether our plugin works in that version. It does in all, unless this says otherwise. */
  supports?(version: string, profile: string): boolean;
  createSetup(needs: SetupNeeds): AgentSetup;
  /** Where all accounts share the plugin: whether it is set up for this installation. */
  servesAccount?(manifest: Manifest): Promise<boolean>;

  /** Its conversations are there only as long as its application runs. */
  isHosted?: true;
  /** Here its application takes messages itself, whatever becomes of the executable. */
  needsNoProgram?: ConnectionKind;
  /** How conversations of that kind take messages. */
  createRoad(needs: RoadNeeds, kind: ConnectionKind): Road;
}

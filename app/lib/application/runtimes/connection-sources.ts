import type { AccountContext } from '../../contracts/account.js';
import type { ProfileView } from '../../contracts/profile.js';
import type {
  AddedConnection,
  ConnectionRow,
  FoundConnection,
  RepairedConnection,
  TestStatus,
} from '../../contracts/runtimes/connections.js';
import type { NativeContext } from '../../contracts/runtimes/installation.js';

export type ConnectionsContext = AccountContext<
  Pick<ProfileView, 'runtimes' | 'integration' | 'openClawPaused' | 'agent'>
>;

/** The connections of native runtimes and that of OpenClaw differ in everything that stands here. */
export interface ConnectionSource {
  list(context: ConnectionsContext, runtime: string): Promise<ConnectionRow[]>;
  /** Looks for environments on this computer. */
  scan(context: ConnectionsContext, runtime: string): Promise<FoundConnection[]>;
  add(context: ConnectionsContext, runtime: string, candidateId: unknown): Promise<AddedConnection>;
  /** Fails unless the connection is there. */
  resolve(context: ConnectionsContext, runtime: string, connectionId: unknown): Connection;
}

export interface Connection {
  /** Neither paused nor removed. */
  enabled: boolean;
  repair(): Promise<RepairedConnection | undefined>;
  rename(name: string): Promise<void>;
  toggle(enabled: boolean): Promise<void>;
  /** `assertIdle` has the last word before anything is changed. */
  remove(assertIdle: () => void): Promise<void>;
  /** Those that can take a message now. */
  conversations(): Promise<Conversation[]>;
  /** Fails when the connection isn't what it was. */
  assertSame(): void;
  /** Gives how it ended. */
  send(target: Conversation, testId: string, message: string): Promise<TestStatus>;
  /** It has proved itself. */
  verify(): Promise<unknown>;
}

export interface Conversation {
  id: string;
  label: string;
  /** Of a native runtime. */
  context?: NativeContext;
}

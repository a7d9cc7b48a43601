import type { WorkContext } from '../../data-contracts/index.js';

/**
 * The private files of one installation, which the desktop, the driver and the programs inside a runtime share. They
 * lie in its folder, the root.
 */

/** `connection.json`: whom the programs inside the runtime speak for. Only installers write it. */
export interface RuntimeConnectionConfig {
  version: 1;
  runtime: string;
  /** Claude Code: where it keeps its conversations. */
  projectsRoot?: string;
  /** Hermes. */
  home?: string;
  instanceId: string;
  installationId: string;
  profile: string;
  /** The account. */
  service: string;
  space: string;
  /** The desktop's plugin socket. */
  socket: string;
  codexSocket?: string;
  root: string;
}

/** Names one conversation, as its runtime reported it. */
export type NativeContext = Required<WorkContext>;

/** `sessions/<digest of the conversation's id>.json` */
export interface SessionRecord {
  context: NativeContext;
  installationId: string;
  cwd?: string;
  /** A turn is running. Counts only while its process lives. */
  busy?: boolean;
  pid?: number;
  /** When that process began: ids are used again. */
  born?: string;
  /** Nothing can be delivered any more. */
  deleted?: true;
  closed?: true;
  /** The runtime's own file of the conversation, once it was there. */
  transcript?: string;
  /** The socket through which Claude Desktop takes messages for it. */
  inbox?: string;
  /** It has called a tool of ours, so feedback may come for it as long as it exists. */
  called?: true;
  /** Fingerprint of the rules that the conversation was last told. */
  rules?: string;
  /** The reference of the delivery that it works on. */
  execution?: string;
  /** DeepSeek harness and OpenCode: as the runtime has it. A later conversation may have got the same id. */
  createdAt?: number | string;
  /** OpenCode: names the project, whose window takes the messages. */
  hostKey?: string;
  /** Milliseconds. */
  observed: number;
}

export type Tool = 'origin' | 'reply';

/** `proofs/<token>.json`: which conversation makes one call of a tool. */
export interface RuntimeProof {
  context: NativeContext;
  installationId: string;
  tool: Tool;
  args: Record<string, string>;
  /** Milliseconds. */
  issued: number;
}

/** `executions/<reference>.json`: one delivery. It is there before anything is started. */
export interface ExecutionRecord {
  reference: string;
  context: NativeContext;
  phase: 'queued' | 'running' | 'waiting_user' | 'done' | 'failed';
  error: string;
  queue_accepted: boolean;
  resumed: boolean;
  /** Milliseconds. */
  started: number;
  finished?: number;
  turn_id?: string;
  /** Hermes: the session in which the model got it. */
  session_id?: string;
  failure_cause?: string;
  permission_tools?: string[];
}

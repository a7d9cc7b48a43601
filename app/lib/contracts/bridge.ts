import type { WorkContext } from '../data-contracts/index.js';
import type { ArtifactObject } from './artifacts/artifact-bindings.js';

/**
 * What the desktop and the Bridge, the program that delivers, hand each other. One piece of feedback has one id
 * (32 hexadecimal digits) as signal, task and event alias; one delivery has one batch id (64 hexadecimal digits) as
 * manifest, receipt, idempotency key and reference for a runtime driver.
 */

/**
 * `bridge.json`, in the order in which it is written. It holds no secret. Nobody here reads `push_required`,
 * `origin_push`, `received_ack`, `artifact_bindings`, `batch2_events`, `google_docs_reference_version`, and what ends
 * in `_references` or `_feedback`.
 */
export interface BridgeConfiguration {
  url: string;
  /** The environment variable that carries the account key. */
  token_env: 'TAVIRN_API_KEY';
  device_id: string;
  handoff_version: number;
  space_id: string;
  origin_service: string;
  route_public_key: string | null;
  openclaw_bin: string;
  openclaw_paused: boolean;
  /** What the service may dispatch to this device. */
  runtime_ids: string[];
  /** By instance id: the connection kinds that may receive. Without an entry, every kind may. */
  runtime_connection_hosts: Record<string, string[]>;
  runtime_node: string;
  runtime_helper: string;
  /** By instance id. */
  runtime_manifests: Record<string, string>;
  poll_seconds: number;
  timeout_seconds: number;
  dispatch_version: number;
  push_enabled: boolean;
  push_required: boolean;
  origin_push: boolean;
  received_ack: boolean;
  local_review: boolean;
  feishu_references: boolean;
  artifact_bindings: boolean;
  notion_database_references: boolean;
  gitee_references: boolean;
  gitlab_references: boolean;
  google_docs_feedback: boolean;
  workspace_feedback?: boolean;
  batch2_events: boolean;
  google_docs_reference_version?: 2 | 3;
  notion_references: boolean;
  lark_references: boolean;
  notifications_enabled?: false;
}

/** One status line of the running Bridge, once the desktop has kept what it knows. */
export interface ReceiverRecord {
  time?: unknown;
  module?: string;
  status?: string;
  error?: string;
  task_id?: string;
  exit_code?: number;
  duration_ms?: number;
  stage?: 'receive' | 'start' | 'renew' | 'receipt' | 'origin' | 'request';
  target?: 'service';
  phase?: 'ticket' | 'dns' | 'tcp' | 'tls' | 'handshake' | 'heartbeat' | 'stream';
  connection_ms?: number;
  retry_attempt?: number;
  retry_started_at?: number;
  next_retry_at?: number;
  source?: SignalSource;
  history_key?: string;
  runtime?: string;
  batch_id?: string;
}

export type SignalSource = 'github' | 'collaboration' | 'gmail' | 'share';

/** A line to the Bridge on descriptor 3. "delete-relationship" takes a binding id as its task. */
export interface ResolutionRequest {
  request: string;
  task: string;
  action: 'ack' | 'fail' | 'delete-relationship' | 'review-wake';
}

/** Its answer: an empty error says that it is stored. */
export interface ResolutionAnswer {
  request: string;
  error: string;
}

/** Where the replies of one delivered batch belong. Written by the Bridge before the agent hears of the batch. */
export interface ReplyManifest {
  version: 1;
  batch_id: string;
  device_id: string;
  /** Absent for OpenClaw. */
  work_context?: WorkContext;
  session_id: string;
  agent_id: string;
  object: ArtifactObject;
  /** The thread that every reply must answer, where the platform has threads. */
  discussion_id?: string;
  page_id?: string;
  property_id?: string;
  repository_id?: string;
  pr_number?: string | number;
}

export type ReplyKind = 'issue_comment' | 'pull_request_review_comment' | 'pull_request_review' | 'document_reply';

export interface ReplyOperation {
  /** 32 hexadecimal digits. */
  id: string;
  kind: ReplyKind;
  parent_id: string;
  status: 'pending' | 'confirmed';
  created_at: number;
  native_id?: string;
  confirmed_at?: number;
}

/** Owned by the desktop. The Bridge creates only empty, closed ones, for a batch that was surely not delivered. */
export interface ReplyReceipt {
  version: 1;
  batch_id: string;
  complete: boolean;
  operations: Record<string, ReplyOperation>;
  completed_at?: number;
}

/**
 * One piece of feedback for the artifact of a binding: what `GET /api/v1/dispatches` answers as {items, hasMore}.
 * It is the saved signal of the same id, with where it goes; the Bridge keeps it as it came.
 */
export interface Dispatch {
  /** The signal's id. */
  id: string;
  binding_id: string;
  binding_version: 1;
  object: Omit<ArtifactObject, 'title'>;
  /** The content as JSON text, as `eventPresentation` reads it. */
  message: string;
  source_event_id?: string;
  /** Unix seconds. */
  created_at?: number;
  [more: string]: unknown;
}

/** What became of a dispatched piece: the items of `POST /api/v1/dispatches/receipts`. */
export interface DispatchReceipt {
  id: string;
  action: 'ack' | 'fail' | 'uncertain';
  error: string;
  /** Unix seconds. */
  updated: number;
}

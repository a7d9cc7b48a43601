import type { OriginalSender } from '../../../integrations/openclaw/sender.mjs';
import type { Artifact, WorkContext } from '../../data-contracts/index.js';

/** An identity that the hosted service shares, with what people see of it. */
export type ArtifactObject = Omit<Artifact, 'id'> & {
  identity_version: 1;
  externalId: string;
  /** The place inside a document that its address names. */
  location?: Record<string, string>;
};

/** The binding of one artifact to the agent conversation that created it. */
export interface ArtifactBinding {
  device_id: string;
  session_id: string;
  agent_id: string;
  /** Absent for older bindings, which all belong to OpenClaw. */
  work_context?: WorkContext;
  object: ArtifactObject;
  /** Who owns the document, where a platform tells tenants apart. */
  tenant_key?: string;
  /** Found with this computer's own credentials, not by the hosted service. */
  locally_verified?: boolean;
  /** Where notes are read from here: those since this time, by the platform's clock if it told the time. */
  bound_at?: number;
  /** Who spoke to the agent when it made the artifact, as the agent's host says. Null: the host didn't know. */
  original_sender?: OriginalSender | null;
  origin: {
    /** The binding id: 32 hexadecimal digits. */
    id: string;
    status: 'pending' | 'verified' | 'needs_attention' | 'disabling' | 'disabled';
    error?: string;
    /** Signed with the device's route key. Repeated requests send the same one. */
    proof?: string;
    binding_version?: 1;
    created_at?: number;
    updated_at?: number;
    verified_at?: number;
    disable_requested_at?: number;
    disabled_at?: number;
  };
}

/** What the hosted service hears when a binding is made, ended or asked about. */
export interface BindingRequest {
  version: 1;
  binding_id: string;
  object: Partial<ArtifactObject>;
  proof?: string;
  url?: string;
  tenant_key?: string;
  locally_verified: boolean;
}

/** What is left to do for a binding that the user deleted. */
export interface ArtifactDeletion {
  binding_id: string;
  device_id: string;
  object_key: string;
  request: string | null;
  local_complete: 0 | 1;
  remote_complete: 0 | 1;
  error: string;
}

/** The store of bindings. It alone decides where a delivery goes. */
export interface ArtifactBindingStore {
  /** In the order of their artifacts' external ids. With a limit, only the next ones after that id. */
  listManagedArtifactBindings(statePath: string, device: string, after?: string, limit?: number): ArtifactBinding[];
  /** Of whichever device. */
  readArtifactBindingByID(statePath: string, id: string): ArtifactBinding | null;
  listArtifactDeletions(statePath: string, device: string): ArtifactDeletion[];
  beginArtifactDeletion(statePath: string, device: string, binding: string): ArtifactDeletion;
  beginArtifactDeletions(statePath: string, device: string, bindings: readonly string[]): ArtifactDeletion[];
  finishArtifactDeletion(statePath: string, device: string, binding: string, remote?: boolean): void;
  deletedBindingIDs(statePath: string, device: string): ReadonlySet<string>;
}

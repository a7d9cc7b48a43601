export type OperationCategory =
  'read' | 'independent' | 'exclusive' | 'installation' | 'platform' | 'callback' | 'legacy' | 'write';

export interface OperationRule {
  category: OperationCategory;
  /** May be admitted inside a trusted-callback window although admission is closed. */
  trusted?: boolean;
  /** Several leases of this name may be held at once. */
  concurrent?: boolean;
}

/** Calling it releases the lease. */
export interface OperationLease {
  (): void;
  /** Aborted when the lease is released. */
  readonly signal: AbortSignal;
  exclusive(): void;
}

export interface AcquireOptions {
  assertAvailable?: () => void;
  reserve?: () => void;
  release?: () => void;
  /** Carries on a transition that already closed admission. */
  continuation?: boolean;
}

export interface OperationCoordinator {
  acquire(name: string, options?: AcquireOptions): OperationLease;
  run<Result>(
    name: string,
    options: AcquireOptions,
    task: (lease: OperationLease) => Promise<Result> | Result,
  ): Promise<Result>;
  drain(options?: { exclude?: OperationLease; callbacksOnly?: boolean }): Promise<void>;
  /** Resolves when the next lease is released or admission opens again. */
  released(): Promise<void>;
  closeAdmission(reason: string, options?: { owner?: OperationLease }): () => void;
  allowTrustedCallbacks<Result>(task: () => Promise<Result>, options?: { exclude?: OperationLease }): Promise<Result>;
  assertTrustedCallback(lease: unknown): string;
  busy(name: string): boolean;
  readonly connectionBusy: boolean;
  readonly activeRegistrations: number;
  readonly platformBusy: boolean;
  readonly drainingCallbacks: boolean;
  readonly admissionClosed: boolean;
}

/** Calling it releases the lease and, after `prepare`, opens admission again. */
export interface ReservedOperation {
  (): void;
  prepare(): Promise<void>;
}

export interface OperationLifecycle {
  /** The shared drain. Resolves with the function that opens admission again. */
  prepare(reason: string, owner?: OperationLease): Promise<() => void>;
  reserve(name: string, options?: AcquireOptions): ReservedOperation;
  drainReceiver(owner: OperationLease): Promise<void>;
}

/** Runs an agent's call under a lease of that name, after the calls before it. */
export type WithPluginCallback = <Result>(
  name: string,
  task: (lease: OperationLease) => Promise<Result> | Result,
) => Promise<Result>;

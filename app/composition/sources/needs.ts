import type { ArtifactPlatforms } from '../../lib/application/artifacts/artifact-resolution.js';
import type { Capabilities } from '../../lib/contracts/account.js';
import type { FullStatus } from '../../lib/contracts/desktop-status.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import type { RequestHandlers } from '../../window-bridge/registry.js';
import type { Accounts } from '../account.js';
import type { Artifacts } from '../artifacts.js';
import type { Coordination } from '../coordination.js';
import type { Desktop } from '../desktop.js';
import type { Ground } from '../ground.js';
import type { Reception } from '../reception.js';
import type { Router } from '../router.js';
import type { Runtimes } from '../runtimes.js';
import type { Storage } from '../storage.js';

/** What every source may build on; each picks from it. */
export interface SourceNeeds {
  ground: Ground;
  accounts: Accounts;
  storage: Storage;
  artifacts: Artifacts;
  reception: Reception;
  /** The account while its platforms may be watched, else null. */
  watched(): ProfileView | null;
  /** What watches the platforms while receiving runs. A change of one source stops them all. */
  collections: Collections;
  // Built later.
  runtimes: Pick<Runtimes, 'access' | 'agent' | 'configure' | 'conversations'>;
  router: Pick<Router, 'api' | 'backgroundApi'>;
  coordination: Pick<Coordination, 'lifecycle' | 'canAuthorizePlatforms'>;
  desktop: Pick<Desktop, 'openURL'>;
}

export interface Collections {
  /** Starts what the service's capabilities allow. */
  start(capabilities: Capabilities | null): void;
  /** Resolves when nothing of it runs any more. */
  stop(): Promise<void>;
}

/** What the application gets of every source, as far as it has it. */
export interface Source extends Partial<Collections> {
  status?(): Partial<FullStatus>;
  /** For agents that bind something there, or answer on it. */
  artifacts?: Partial<ArtifactPlatforms>;
  /** What watches it. Their states are for the window. */
  receivers?: object;
  requests?: Partial<RequestHandlers>;
}

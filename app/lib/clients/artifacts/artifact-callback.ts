import type { LoginSession, Owner } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { OperationLease } from '../../contracts/operations.js';
import { createTavirnClient } from '../tavirn.js';
import type { ServiceRequest } from '../transport.js';

interface Dependencies {
  /** Gives the operation's name, or fails once the lease is no longer held. */
  assertLease: (lease: OperationLease) => string;
  assertAvailable: () => void;
  session: LoginSession;
  epoch: () => number;
  send: ServiceRequest;
  /** The class of a collaboration call, such as "review-read". */
  reviewOperation: (path: string, data?: unknown) => string | undefined;
}

const route = ['GET /api/v1/capabilities', 'POST /api/v1/devices/bind'];

/** What each operation of an agent may ask of the service: whole calls, and classes of collaboration calls. */
const allowed = new Map<string, readonly string[]>([
  ['origin', [...route, ...['resolve', 'bind', 'disable'].map((call) => `POST /api/v1/artifact-bindings/${call}`)]],
  ['review-create', [...route, 'review-create', 'review-read']],
  ['review-read', ['review-read', 'review-result']],
  ['review-result', ['review-result']],
  ['reply', ['POST /api/v1/artifact-bindings/reply']],
]);

/** The narrow way to the service for operations that an agent started. */
export function createArtifactCallbackClient(deps: Dependencies) {
  const { assertLease, session, epoch, send, reviewOperation } = deps;
  return {
    async request(lease: OperationLease, owner: Owner | null, endpoint: string, data?: unknown): Promise<any> {
      const calls = allowed.get(assertLease(lease)) ?? [];
      const call = `${data === undefined ? 'GET' : 'POST'} ${endpoint}`;
      const operation = reviewOperation(endpoint, data);
      if (!calls.includes(call) && !(operation && calls.includes(operation))) {
        throw new Failure('invalid_plugin_request');
      }
      const assertAvailable = () => {
        assertLease(lease);
        deps.assertAvailable();
      };
      const client = createTavirnClient({ session, epoch, send, assertAvailable });
      return client.request(owner, endpoint, data, lease.signal);
    },
  };
}

/*
 * Wraps the transport so that a maintenance refusal from the official address also reaches the
 * maintenance part, while the caller still gets the error.
 */
import { createReviewRequest, request, type ServiceRequest } from '../../lib/clients/transport.js';
import { Failure } from '../../lib/contracts/failure.js';
import { reviewOperation } from '../../lib/domain/sources/reviews/operations.js';

interface Maintenance {
  interrupted(report: unknown): void;
  check(): Promise<void>;
}

const requestReview = createReviewRequest(reviewOperation);

/** Every call to a hosted service. A refusal of the official one for maintenance is news for the whole application. */
export function createServiceRequest(officialURL: string, maintenance: Maintenance): ServiceRequest {
  return async (base, key, path, ...call) => {
    try {
      const send = path.startsWith('/api/collaboration/') ? requestReview : request;
      return await send(base, key, path, ...call);
    } catch (error) {
      const refused = error instanceof Failure && error.status === 503 && error.message === 'service_maintenance';
      // The same refusal from another base address is only rethrown.
      if (refused && base === officialURL) {
        maintenance.interrupted(error.serviceStatus);
        // Not awaited, so the caller gets its error without waiting for the check.
        void maintenance.check();
      }
      throw error;
    }
  };
}

import { request, type ServiceRequest } from '../../lib/clients/transport.js';
import { Failure } from '../../lib/contracts/failure.js';

interface Maintenance {
  interrupted(report: unknown): void;
  check(): Promise<void>;
}

/** Every call to a hosted service. A refusal of the official one for maintenance is news for the whole application. */
export function createServiceRequest(officialURL: string, maintenance: Maintenance): ServiceRequest {
  return async (base, ...call) => {
    try {
      return await request(base, ...call);
    } catch (error) {
      const refused = error instanceof Failure && error.status === 503 && error.message === 'service_maintenance';
      if (refused && base === officialURL) {
        maintenance.interrupted(error.serviceStatus);
        void maintenance.check();
      }
      throw error;
    }
  };
}

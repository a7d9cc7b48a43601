import type { LoginSession, Owner } from '../contracts/account.js';
import { Failure } from '../contracts/failure.js';
import { cancelledBy, type Fetcher } from '../infrastructure/http.js';
import type { ServiceRequest } from './transport.js';

interface Dependencies {
  session: Pick<LoginSession, 'ensure' | 'isCurrent' | 'assert' | 'reject'>;
  epoch: () => number;
  /** Throws while the application may not call the service. */
  assertAvailable: () => void;
  send: ServiceRequest;
  fetcher?: Fetcher;
}

/** Calls for one account: sent only while that account is verified and current, and answered only if it still is. */
export function createTavirnClient({ session, epoch, assertAvailable, send, fetcher }: Dependencies) {
  async function request(
    owner: Owner | null | undefined,
    endpoint: string,
    data?: unknown,
    signal?: AbortSignal,
  ): Promise<any> {
    const started = epoch();
    assertAvailable();
    signal?.throwIfAborted();
    if (!owner) throw new Failure('service_not_connected');
    await session.ensure(owner);
    signal?.throwIfAborted();

    const assertCurrent = () => {
      assertAvailable();
      if (epoch() !== started) throw new Failure('connection_operation_in_progress');
      if (!session.isCurrent(owner)) throw new Failure('selected_service_or_space_changed');
      session.assert();
    };
    try {
      assertCurrent();
      const via = signal ? cancelledBy(signal, fetcher) : fetcher;
      const answer: unknown = await send(owner.baseURL, owner.key, endpoint, data, owner.deviceId, via);
      assertCurrent();
      return answer;
    } catch (error) {
      session.reject(error, owner);
      throw error;
    }
  }

  return { request };
}

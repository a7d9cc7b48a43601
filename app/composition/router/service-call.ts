import type { createSignalAttachments } from '../../lib/application/reception/signals/signal-attachments.js';
import type { ServiceCall } from '../../lib/contracts/account.js';
import type { PublishChange } from '../../lib/contracts/app-change.js';
import { Failure } from '../../lib/contracts/failure.js';

/** These are pulled and acknowledged by the signal reception alone. */
const pulled =
  /^\/api\/v1\/(?:(?:github|collaboration|gmail|share)-signals|local\/(?:github-signals|signals))(?:[/?]|$)/;

/** The generic service call as the window and most services get it. */
export function createServiceCall(
  router: { request: ServiceCall },
  attachments: ReturnType<typeof createSignalAttachments>,
  publish: PublishChange,
): ServiceCall {
  return async (endpoint, data, signal) => {
    // Its answer is the one that the form of the path promises.
    if (data === undefined && attachments.matches(endpoint)) return attachments.read(endpoint, signal) as Promise<any>;
    if (pulled.test(endpoint) && endpoint !== '/api/v1/github-signals/settings') throw new Failure('invalid_api_path');
    const answer = await router.request(endpoint, data, signal);
    if (endpoint === '/api/v1/connections/github/sync' && data !== undefined) publish('connections.changed', 'github');
    return answer;
  };
}

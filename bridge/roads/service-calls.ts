import { request } from '../../app/lib/clients/transport.js';
import type { ReceiverRecord } from '../../app/lib/contracts/bridge.js';
import { codeOf, Failure, isCode, isRefusal } from '../../app/lib/contracts/failure.js';
import { startServiceError } from '../../app/lib/domain/reception/receiver-health.js';
import { retryableServiceError } from '../../app/lib/domain/reception/reception-state.js';
import type { Assignment } from '../configuration.js';
import type { Say } from '../desktop/status-lines.js';

export type ServiceCalls = ReturnType<typeof createServiceCalls>;
type Stage = NonNullable<ReceiverRecord['stage']>;

const networkCodes: [RegExp, string][] = [
  [/^(ENOTFOUND|EAI_AGAIN)$/, 'service_dns_failed'],
  [/CERT|TLS|SSL/, 'service_tls_failed'],
  [/^(ECONNREFUSED|EHOSTUNREACH|ENETUNREACH)$/, 'service_connection_failed'],
];

/** Why a call failed, as the desktop knows it. */
export function serviceErrorOf(error: unknown): string {
  const general = startServiceError(error);
  if (general === 'service_network_unavailable') {
    const reason = String((error as { cause?: { code?: unknown } }).cause?.code);
    return networkCodes.find(([form]) => form.test(reason))?.[1] ?? general;
  }
  const code = codeOf(error);
  return general || (isCode(code) ? code : 'service_response_invalid');
}

/** Calls in the account's name. Their status lines tell the desktop how the service does. */
export function createServiceCalls({ configuration }: Pick<Assignment, 'configuration'>, key: string, say: Say) {
  const failing = new Map<Stage, boolean>();
  let maintenance = false;

  function succeeded(stage: Stage): void {
    if (maintenance) say({ status: 'healthy' });
    maintenance = false;
    if (failing.get(stage) !== false) say({ module: 'service', status: 'healthy', stage });
    failing.set(stage, false);
  }

  function failed(stage: Stage, error: unknown): void {
    if (codeOf(error) === 'service_maintenance') {
      maintenance = true;
      return say({ error: 'service_maintenance' });
    }
    const code = serviceErrorOf(error);
    failing.set(stage, true);
    // A code that doesn't pass ends all receiving, and for that one refused call is no reason.
    const grave = stage === 'receive' || retryableServiceError(code);
    say({ module: 'service', error: grave ? code : 'service_response_invalid', stage });
  }

  const send = (path: string, data?: unknown): Promise<any> =>
    request(configuration.url, key, path, data, configuration.device_id);

  return {
    /** Without status lines: for the push channel, which has its own. */
    send,
    /** An answer without its `list` is none: what it is about stays as it was. */
    async call(stage: Stage, path: string, data?: unknown, list?: string): Promise<any> {
      try {
        const answer = await send(path, data);
        if (list && !Array.isArray(answer?.[list])) throw new Failure('service_response_invalid');
        succeeded(stage);
        return answer;
      } catch (error) {
        // It was heard, and isn't sent again.
        if (stage === 'receipt' && isRefusal(error)) succeeded(stage);
        else failed(stage, error);
        throw error;
      }
    },
  };
}

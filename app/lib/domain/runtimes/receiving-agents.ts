import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import { integrationReady } from '../openclaw/integration.js';

export interface ReceivingAgents {
  openClaw: boolean;
  /** Installations of native runtimes. */
  instances: string[];
}

type ServiceCapabilities = Readonly<Record<string, unknown>> | null | undefined;

/** Which agents get feedback: those that are ready, as far as the service can route to them. */
export function receivingAgents(
  openClaw: Parameters<typeof integrationReady>[0],
  runtimes: readonly Pick<RuntimeRow, 'runtime' | 'instanceId' | 'enabled' | 'ready'>[],
  capabilities: ServiceCapabilities,
): ReceivingAgents {
  const routing = capabilities?.runtimeRoutingVersion === 1;
  const routed = routing && Array.isArray(capabilities.runtimes) ? (capabilities.runtimes as unknown[]) : [];
  const openClawReady = integrationReady(openClaw);
  const ready = runtimes.filter((row) => row.enabled && row.ready);

  const result = {
    openClaw: openClawReady && (!routing || routed.includes('openclaw')),
    instances: ready.filter(({ runtime }) => routed.includes(runtime)).map(({ instanceId }) => instanceId),
  };
  if (result.openClaw || result.instances.length > 0) return result;
  const upgrade = openClawReady || ready.length > 0;
  throw new Failure(upgrade ? 'runtime_service_upgrade_required' : 'available_agent_required');
}

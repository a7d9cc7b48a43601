import type { ConnectionsState } from '../../../../app/lib/contracts/sources/connections-state.js';
import type { CloudProvider, DesktopOperation } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import {
  cloudOperations,
  grantFiles,
  newCloudConnection,
  settled,
  type CloudConnections,
} from '../../../../service/connections/cloud.js';

/** The service's half of the cloud sources. Whoever opens a page in the browser says yes there. */
export function scriptedClouds(snapshot: ConnectionsState) {
  const connections = (snapshot.connections ??= {}) as CloudConnections;
  /** By id, what the page in the browser asks. */
  const steps = new Map<string, { provider: CloudProvider; picks: boolean; status: string }>();

  function finish(provider: CloudProvider, picks: boolean) {
    const email = 'robin@relay.example';
    if (picks) grantFiles(connections[provider]!, ['planting-plan', 'seed-budget']);
    else
      connections[provider] = {
        ...{ connected: true, enabled: true, display_name: email },
        ...newCloudConnection(provider, email),
      };
  }

  return {
    settled: () => settled(connections),
    /** Gives nothing for other addresses. */
    api(path: string, data: Record<string, any> = {}): unknown {
      settled(connections);
      const [, provider, operation] = /^\/api\/v1\/connections\/desktop\/(\w+)\/(\w+)$/.exec(path) ?? [];
      const source = provider as CloudProvider;
      switch (operation) {
        case undefined:
          return undefined;
        case 'authorize':
        case 'picker': {
          const id = String(steps.size + 1);
          steps.set(id, { provider: source, picks: operation === 'picker', status: 'pending' });
          return { id, url: `https://tavirn.example/step/${id}` };
        }
        case 'operation': {
          const step = steps.get(data.id)!;
          if (data.cancel && step.status === 'pending') step.status = 'expired';
          return { status: step.status, selection: { subscription: 'active' } };
        }
        case 'disconnect':
          delete connections[source];
          return {};
        default:
          return cloudOperations[operation as DesktopOperation]!((connections[source] ??= {}), source, data);
      }
    },
    opened(url: string) {
      const step = steps.get(/\/step\/(\d+)$/.exec(url)?.[1] ?? '');
      if (!step) return;
      finish(step.provider, step.picks);
      step.status = step.picks ? 'selected' : 'connected';
    },
  };
}

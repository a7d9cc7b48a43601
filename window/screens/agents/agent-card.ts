import type { RuntimeRow } from '../../../app/lib/contracts/desktop-status.js';
import type { StatusView } from '../../foundation/state.js';
import { runtimeConnectionSummary } from '../../foundation/views/connections.js';
import type { OpenClawCard } from '../../foundation/views/openclaw-card.js';
import type { Tone } from '../../foundation/views/receiving.js';

export interface AgentCard {
  label: string;
  tone: Tone;
  ready: boolean;
  busy?: boolean;
  cta: string;
}

const isConnected = ({ integration }: StatusView) => Boolean(integration?.installed && !integration.connectionRemoved);

export function connectionCount(agent: string, status: StatusView): number {
  if (agent === 'openclaw') return Number(isConnected(status));
  return (status.runtimes ?? [])
    .filter(({ runtime }) => runtime === agent)
    .reduce((sum, row: Partial<RuntimeRow>) => sum + (row.connectionCount ?? 1), 0);
}

/** Where an agent platform stands, on its card and in its heading. */
export function agentCard(agent: string, status: StatusView, openClaw: OpenClawCard): AgentCard {
  if (agent === 'openclaw' && !status.integration?.connectionRemoved) return openClaw;
  const rows = (status.runtimes ?? []).filter((row) => row.runtime === agent && row.connectionCount !== 0);
  const summary = runtimeConnectionSummary(rows, status.receiverHealth?.channels?.[agent]);
  return { ...summary, cta: rows.length ? '管理连接' : '立即接入' };
}

/** The plugin in OpenClaw is there, but something has to be done before it works. */
export function needsSetup(status: StatusView, card: OpenClawCard, asked: boolean): boolean {
  if (!isConnected(status) || status.openClawPaused) return false;
  const { needsRepair, needsCheck, waitingActivation, waitingReload, installing } = card;
  return asked || needsRepair || needsCheck || waitingActivation || waitingReload || installing;
}

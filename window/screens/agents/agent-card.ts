/*
 * Derives from the desktop status what is shown of an agent: its number of connections, its card
 * and whether OpenClaw still needs setup. OpenClaw is judged by its integration, and other agents
 * by the runtime rows. The functions keep no state, so the same status gives the same result.
 */
import type { RuntimeRow, FullStatus } from '../../../app/lib/contracts/desktop-status.js';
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

const isConnected = ({ integration }: Partial<FullStatus>) =>
  Boolean(integration?.installed && !integration.connectionRemoved);

export function connectionCount(agent: string, status: Partial<FullStatus>): number {
  if (agent === 'openclaw') return Number(isConnected(status));
  // No rows at all give 0. A row without a count stands for one connection, while an explicit 0
  // adds nothing.
  return (status.runtimes ?? [])
    .filter(({ runtime }) => runtime === agent)
    .reduce((sum, row: Partial<RuntimeRow>) => sum + (row.connectionCount ?? 1), 0);
}

/** Where an agent platform stands, on its card and in its heading. */
export function agentCard(agent: string, status: Partial<FullStatus>, openClaw: OpenClawCard): AgentCard {
  // Once its connection is removed, OpenClaw is treated like the other agents and its card is
  // built from the rows.
  if (agent === 'openclaw' && !status.integration?.connectionRemoved) return openClaw;
  // Only an explicit 0 drops a row; one without a count stays, in keeping with `connectionCount`.
  const rows = (status.runtimes ?? []).filter((row) => row.runtime === agent && row.connectionCount !== 0);
  const summary = runtimeConnectionSummary(rows, status.receiverHealth?.channels?.[agent]);
  return { ...summary, cta: rows.length ? '管理连接' : '立即接入' };
}

/** The plugin in OpenClaw is there, but something has to be done before it works. */
export function needsSetup(status: Partial<FullStatus>, card: OpenClawCard, asked: boolean): boolean {
  // This comes before `asked`, so even a user who asks gets no setup while OpenClaw is paused or
  // not connected.
  if (!isConnected(status) || status.openClawPaused) return false;
  const { needsRepair, needsCheck, waitingActivation, waitingReload, installing } = card;
  return asked || needsRepair || needsCheck || waitingActivation || waitingReload || installing;
}

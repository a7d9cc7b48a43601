import { toRaw } from 'vue';
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import { integrationReady } from '../../app/lib/domain/openclaw/integration.js';
import type { BridgeClient } from './bridge-client.js';
import { emptyAccountFields, isInMaintenance, type WindowState } from './state.js';

interface Deps {
  state: WindowState;
  api: Pick<BridgeClient, 'setScope'>;
  runtimeNotifications: { reset(): void };
  resetDomains(): void;
  updateRuntimeNotification(): void;
  preferences: { apply(status: Partial<FullStatus>): void };
}

const scopeFields = [
  'baseURL',
  'spaceId',
  'accountScope',
  'changeScope',
  'deviceId',
  'connected',
  'authorizationRevision',
] as const;

/**
 * Every status record comes in here. When account, login or service changed, the window starts afresh,
 * and `generation` moves on: whoever waited for an answer compares it before writing one down.
 */
export function createStatusGate(deps: Deps) {
  const { state } = deps;
  let generation = 0;

  function accept(record: Partial<FullStatus>): boolean {
    const scopeChanged = changesScope(state.status, record);
    const workedBefore = openClawWorks(state.status);
    if (scopeChanged) {
      deps.runtimeNotifications.reset();
      generation += 1;
      deps.resetDomains();
      emptyAccountFields(state);
      state.version += 1;
    }
    if (scopeChanged) state.status = record;
    else renew(state.status, withNewestOperation(state.status, record));
    if (!workedBefore && openClawWorks(state.status)) openClawCommands.forEach((name) => delete state.errors[name]);
    state.statusReads += 1;
    // Any readable status ends the start, whoever asked for it.
    state.initialized = true;
    deps.api.setScope(record.changeScope);
    deps.updateRuntimeNotification();
    deps.preferences.apply(state.status);
    return scopeChanged;
  }

  return { accept, generation: () => generation };
}

/** What they failed of is over once OpenClaw works again, whoever has mended it. */
const openClawCommands = ['detect', 'agentCheck', 'integration'];

const openClawWorks = (status: Partial<FullStatus>) => integrationReady(status) && !status.integrationOperation?.error;

/** Changes only what has changed, so that the rest of the page stands as it is. */
function renew(known: Record<string, unknown>, record: Record<string, unknown>) {
  const before = toRaw(known);
  for (const name of Object.keys({ ...before, ...record })) {
    const same = before[name] === record[name] || JSON.stringify(before[name]) === JSON.stringify(record[name]);
    if (!same) known[name] = record[name];
  }
}

function changesScope(known: Partial<FullStatus>, record: Partial<FullStatus>): boolean {
  const entersMaintenance = isInMaintenance(record) && !isInMaintenance(known);
  return entersMaintenance || scopeFields.some((name) => known[name] !== record[name]);
}

/** A status read before a plugin command answered must not undo what the command said. */
function withNewestOperation(known: Partial<FullStatus>, record: Partial<FullStatus>): Partial<FullStatus> {
  const revision = known.integrationOperation?.revision;
  if (!revision || (record.integrationOperation?.revision ?? 0) >= revision) return record;
  const { integration, integrationOperation, pluginUpdate } = known;
  return { ...record, integration, integrationOperation, pluginUpdate };
}

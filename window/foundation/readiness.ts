import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import { computed } from 'vue';
import { officialProtocolReady } from '../../app/lib/domain/product.js';
import { sourceReady } from '../../app/lib/domain/sources/connections.js';
import { githubRepositories } from './catalogues.js';
import { isInMaintenance, type WindowState } from './state.js';
import { openClawCardState } from './views/openclaw-card.js';
import { receivingBadge, receivingControl } from './views/receiving.js';

/** What the state adds up to: whether agents, sources and rules are ready, and what the receiving button offers. */
export function createReadiness(state: WindowState) {
  const protocolReady = computed(() => state.status.mode !== 'official' || officialProtocolReady(state.capabilities));
  const currentSourceReady = computed(() => sourceReady(state.snapshot ?? {}));
  const currentGithubRepositories = computed(() => githubRepositories(state.snapshot));
  const openClawCard = computed(() => openClawCardState(state.status, state.errors, state.busy));

  const agentReady = computed(() => {
    const { runtimeRoutingVersion, runtimes = [] } = state.capabilities;
    const routes = runtimeRoutingVersion === 1;
    if (openClawCard.value.ready && (!routes || runtimes.includes('openclaw'))) return true;
    return routes && (state.status.runtimes ?? []).some((row) => isRouted(row, runtimes));
  });

  const hasRules = computed(() => {
    const { providers = [], rules = {} } = state.rules ?? {};
    return providers.some((id) => Object.hasOwn(rules, id) && rules[id]?.trim());
  });

  const configured = computed(
    () => protocolReady.value && currentSourceReady.value && agentReady.value && hasRules.value,
  );

  const runtimeError = computed(() => {
    const { status, capabilities, errors } = state;
    if (status.runtimeError || !status.connected) return status.runtimeError ?? '';
    const agentError = !status.runtimes?.some(({ ready }) => ready) && status.integration?.error;
    if (agentError) return agentError;
    const isKnown = state.initialized && Object.keys(capabilities).length > 0 && !errors.capabilities;
    return isKnown && !protocolReady.value ? 'service_protocol_not_ready' : '';
  });

  const receivingBadgeState = computed(() => {
    const { status, receivingIntent } = state;
    const shown: Partial<FullStatus> = {
      ...status,
      stopping: status.stopping || receivingIntent === 'stop',
      starting: status.starting || receivingIntent === 'start',
      runtimeError: runtimeError.value,
    };
    return receivingBadge(shown);
  });

  const receivingControlState = computed(() => {
    const control = receivingControl(state.status);
    const isOffered = control.method === 'stop' || configured.value;
    const disabled = isInMaintenance(state.status) || state.busy.runtime || control.pending || !isOffered;
    return { ...control, disabled: Boolean(disabled) };
  });

  /** While the home page shows a problem of the receiver in place, no toast repeats it. */
  const inlineNoticeVisible = computed(() => {
    const { status, initialized, page, settings } = state;
    const isSetUp = status.setupPrepared || status.onboardingComplete || configured.value;
    return Boolean(initialized && status.connected && page === 'home' && !settings && isSetUp);
  });

  return {
    protocolReady,
    currentSourceReady,
    currentGithubRepositories,
    openClawCard,
    agentReady,
    configured,
    receivingBadgeState,
    receivingControlState,
    inlineNoticeVisible,
  };
}

const isRouted = (row: { runtime: string; enabled?: boolean; ready: boolean }, runtimes: string[]) =>
  row.enabled !== false && row.ready && runtimes.includes(row.runtime);

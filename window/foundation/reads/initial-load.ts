import type { Ref } from 'vue';
import type { FullStatus } from '../../../app/lib/contracts/desktop-status.js';
import type { BridgeClient } from '../bridge-client.js';
import { isInMaintenance, type WindowState } from '../state.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  generation(): number;
  errorText(error: unknown): string;
  displayLanguage: Ref<string>;
  accept(status: Partial<FullStatus>): boolean;
  refreshLocalRecent(): Promise<void>;
  refreshCloudRecent(): Promise<void>;
  refreshUsage(): Promise<void>;
  refreshConnections(options: { force: boolean }): Promise<unknown>;
  readAgentRules(): Promise<unknown>;
}

/** Reads everything that the shell and the home page show. A call while one runs joins it. */
export function createInitialLoad(deps: Deps) {
  const { state, api, generation, errorText, displayLanguage } = deps;
  let running: Promise<void> | undefined;

  async function load() {
    deps.accept(await api.status());
    // Only now: this very status may have begun a new generation.
    const begun = generation();
    const current = () => begun === generation();
    if (isInMaintenance(state.status) || !state.status.connected) return;

    void deps.refreshCloudRecent();
    await Promise.all([
      deps.refreshLocalRecent(),
      deps.refreshUsage(),
      deps.refreshConnections({ force: true }).catch(() => {}),
      readNamed('capabilities', () => api.api('/api/v1/capabilities'), current),
      state.status.mode === 'official' ? readAccount(current) : undefined,
    ]);
    if (current() && !state.rules && !state.errors.snapshot) await deps.readAgentRules().catch(() => {});
  }

  async function readAccount(current: () => boolean) {
    await readNamed('account', () => api.account(), current);
    if (!current() || !state.account || state.errors.account) return;
    state.locale = state.account.locale || state.locale || 'en';
    displayLanguage.value = state.locale;
    if (typeof api.accountAvatar !== 'function') return;
    void api.accountAvatar().then(
      (avatar) => {
        if (current()) state.avatar = avatar || '';
      },
      () => {},
    );
  }

  async function readNamed<Name extends 'capabilities' | 'account'>(
    name: Name,
    read: () => Promise<WindowState[Name]>,
    current: () => boolean,
  ) {
    state.loading[name] = true;
    try {
      const answer = await read();
      if (!current()) return;
      state[name] = answer;
      delete state.errors[name];
    } catch (error) {
      if (current()) state.errors[name] = errorText(error);
    } finally {
      if (current()) delete state.loading[name];
    }
  }

  return {
    loadInitialState() {
      running ??= load().finally(() => {
        running = undefined;
      });
      return running;
    },
    /** The load that runs now, if any. */
    get running() {
      return running;
    },
  };
}

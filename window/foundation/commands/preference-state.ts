/*
 * Keeps preferences and display language in the window's state, both from status records and after
 * a change made here.
 */
import type { FullStatus } from '../../../app/lib/contracts/desktop-status.js';
import type { Ref } from 'vue';
import type { Preferences } from '../../../app/lib/contracts/preferences.js';
import type { BridgeClient } from '../bridge-client.js';
import type { WindowState } from '../state.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  displayLanguage: Ref<string>;
  generation(): number;
  refresh(): Promise<unknown>;
}

export function createPreferenceState({ state, api, displayLanguage, generation, refresh }: Deps) {
  return {
    /** Takes over what a status record says about preferences and language. */
    apply(status: Partial<FullStatus>) {
      if (status.preferences) state.prefs = status.preferences;
      // An empty or absent locale keeps the present one; `en` applies if there is none yet.
      state.locale = status.locale || state.locale || 'en';
      displayLanguage.value = state.locale;
    },
    async change(patch: Partial<Preferences>, { refreshStatus = true } = {}) {
      const begun = generation();
      const answer = await api.preferences(patch);
      // After a change of generation the answer is still returned, but neither stored nor followed
      // by a refresh.
      if (begun === generation()) {
        state.prefs = answer;
        // Awaited, so a failing refresh rejects the call although the preferences are already
        // stored.
        if (refreshStatus) await refresh();
      }
      return answer;
    },
  };
}

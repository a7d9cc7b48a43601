/*
 * Reads the usage figures into `state.usage`, with callers that come at the same time sharing one
 * request. A failure is noted in `state.errors.usage` and doesn't reject, and the former figures
 * stay.
 */
import type { BridgeClient } from '../bridge-client.js';
import { isInMaintenance, type WindowState } from '../state.js';
import { createJoinedRead } from './joined-read.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  generation(): number;
  errorText(error: unknown): string;
}

export function createUsageRead({ state, api, generation, errorText }: Deps) {
  const read = createJoinedRead({
    generation,
    running(runs) {
      if (runs) state.loading.usage = true;
      else delete state.loading.usage;
    },
    async pass(current) {
      try {
        const usage = await api.api('/api/v1/usage');
        // After a change of account neither the answer nor an error may touch the emptied state.
        if (!current()) return;
        state.usage = usage;
        delete state.errors.usage;
      } catch (error) {
        if (current()) state.errors.usage = errorText(error);
      }
    },
  });

  return async function refreshUsage(again = false) {
    if (!state.status.connected || isInMaintenance(state.status)) return;
    await read.request(again);
  };
}

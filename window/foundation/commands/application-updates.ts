/*
 * Reads the state of the application's update and sends the commands that change it, writing the
 * answers to `state.applicationUpdate`. Reads and commands can overlap, so both compare a shared
 * counter before they write.
 */
import type { UpdateState } from '../../../app/lib/contracts/desktop/updates.js';
import type { BridgeClient } from '../bridge-client.js';
import { createJoinedRead } from '../reads/joined-read.js';
import type { WindowState } from '../state.js';
import type { Action } from './run.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  action: Action;
  nextTick(): Promise<void>;
}

/**
 * Null, when no state has been read yet, counts as not updating.
 */
export const isUpdating = (update: UpdateState | null) =>
  update !== null && ['downloading', 'waiting', 'installing'].includes(update.state);

export type UpdateCommand = 'check' | 'download' | 'install' | 'apply';

export function createApplicationUpdates({ state, api, action, nextTick }: Deps) {
  /** Counts the commands: the answer of a later one stands against whatever was asked before it. */
  let commands = 0;

  const read = createJoinedRead({
    // Updates belong to the application, whoever is signed in.
    generation: () => 0,
    async pass() {
      const begun = commands;
      const answer = await api.update({ action: 'status' });
      // A check sent during this read raises the counter from 0 to 1; the older status is then
      // returned but not stored.
      if (begun === commands) state.applicationUpdate = answer;
      return answer;
    },
  });

  const readApplicationUpdate = ({ invalidated = false } = {}) => read.request(invalidated);

  return {
    readApplicationUpdate,
    async openApplicationUpdate() {
      state.settings = '';
      // Lets the cleared settings take effect before the dialog opens. The read isn't awaited, and
      // if it fails, the dialog keeps the state it has.
      await nextTick();
      state.applicationUpdateOpen = true;
      void readApplicationUpdate().catch(() => {});
    },
    applicationUpdateAction(command: UpdateCommand) {
      // Counted before the request goes out. Of two overlapping commands, only the later one may
      // store its answer.
      const own = (commands += 1);
      return action('update', async () => {
        const answer = await api.update({ action: command });
        if (own === commands) state.applicationUpdate = answer;
        return answer;
      });
    },
  };
}

import type { BridgeClient } from '../bridge-client.js';
import type { WindowState } from '../state.js';
import type { ReceivingControl } from '../views/receiving.js';
import type { Action } from './run.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  action: Action;
  pollStatus(): Promise<unknown>;
  reloadStatus(): Promise<unknown>;
  control(): ReceivingControl & { disabled: boolean };
}

export function createReceivingCommands({ state, api, action, pollStatus, reloadStatus, control }: Deps) {
  const withIntent = (intent: WindowState['receivingIntent'], task: () => Promise<void>) =>
    action('runtime', async () => {
      state.receivingIntent = intent;
      try {
        await task();
      } finally {
        state.receivingIntent = '';
      }
    });

  return {
    async toggleReceiving() {
      const { disabled, method } = control();
      if (disabled) return;
      await withIntent(method === 'stop' ? 'stop' : 'start', async () => {
        await api[method]();
        await pollStatus();
        void action('refresh', reloadStatus);
      });
    },
    async reconnectReceiving() {
      await withIntent('reconnect', async () => {
        await api.reconnectReceiver();
        await pollStatus();
      });
    },
  };
}

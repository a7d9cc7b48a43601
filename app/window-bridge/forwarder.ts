import type { AppChange } from '../lib/contracts/app-change.js';
import type { ShellWindow } from '../shell/shell.js';
import { pushChannels } from './requests.js';

interface Dependencies {
  window(): ShellWindow | null;
  scope(): string;
  loginRevision(): number;
}

/** Passes change hints on to the window, hidden or not, as long as they speak of the current account. */
export function createChangeForwarder({ window, scope, loginRevision }: Dependencies) {
  return (change: AppChange): void => {
    const target = window();
    if (!target || target.destroyed || change.scope !== scope()) return;
    target.push(pushChannels.changed, change);
    if (change.type === 'receiver.changed') target.push(pushChannels.receiver);
    if (change.type === 'authorization.changed') target.push(pushChannels.authorization);
    if (change.type === 'events.changed') target.push(pushChannels.history, loginRevision(), null);
  };
}

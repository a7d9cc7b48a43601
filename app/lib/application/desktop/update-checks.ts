import type { Shell } from '../../../shell/shell.js';
import type { Now, Timers } from '../../contracts/time.js';
import type { UpdateController } from './update-controller.js';

const minute = 60_000;

interface Dependencies {
  controller: UpdateController;
  shell: { app: Pick<Shell['app'], 'on'>; power: Shell['power'] };
  timers: Pick<Timers, 'setTimeout' | 'clearTimeout'>;
  now: Now;
}

/** Looks for updates now and then, and leaves one that is already offered alone. */
export function startUpdateChecks({ controller, shell, timers, now }: Dependencies) {
  let lastCheck = -Infinity;
  let stopped = false;

  function check({ foreground = false } = {}) {
    const period = (foreground ? 5 : 30) * minute;
    if (stopped || now() - lastCheck < period) return;
    if (controller.available() || controller.status().state === 'checking') return;
    lastCheck = now();
    controller.command({ action: 'check' }).catch(() => {});
  }

  const checkInForeground = () => check({ foreground: true });
  const first = timers.setTimeout(check, 1000);
  first.unref?.();
  const listeners = [
    shell.app.on('windowFocused', checkInForeground),
    shell.power.resumed(checkInForeground),
    shell.app.on('quitting', stop),
  ];

  function stop() {
    stopped = true;
    timers.clearTimeout(first);
    for (const off of listeners.splice(0)) off();
  }

  return { check, stop };
}

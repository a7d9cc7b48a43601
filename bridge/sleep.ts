import { systemTimers } from '../app/lib/contracts/time.js';

const every = 5000;
const jump = 10_000;

/** Tells when the computer slept: the wall clock went on, the monotonic one did not. */
export function whenWoken(woken: () => void): void {
  const gap = () => Date.now() - performance.now();
  let last = gap();
  const timer = systemTimers.setInterval(() => {
    const slept = gap() - last > jump;
    last = gap();
    if (slept) woken();
  }, every);
  timer.unref?.();
}

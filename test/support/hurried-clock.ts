import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { temporaryFolder } from './temporary.js';

/** One clock for the programs that get its environment. */
export function hurriedClock() {
  const file = join(temporaryFolder(), 'clock.json');
  let clock = { since: Date.now(), ahead: 0, speed: 1 };
  const ahead = () => clock.ahead + (Date.now() - clock.since) * (clock.speed - 1);

  function run(speed: number) {
    clock = { since: Date.now(), ahead: ahead(), speed };
    writeFileSync(`${file}.new`, JSON.stringify(clock));
    renameSync(`${file}.new`, file);
  }
  run(1);

  return {
    environment: {
      NODE_OPTIONS: `--import ${join(import.meta.dirname, 'hurried-clock.mjs')}`,
      HURRIED_CLOCK: file,
    },
    run,
    /** Lets so many minutes pass in as many seconds. */
    async pass(minutes: number) {
      run(60);
      await wait(minutes * 1000);
      run(1);
    },
  };
}

import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { temporaryFolder } from './temporary.js';

/** One clock for the programs that get its environment. */
export function hurriedClock() {
  const file = join(temporaryFolder(), 'clock.json');
  let clock = { since: Date.now(), ahead: 0, speed: 1, wrong: 0 };
  const ahead = () => clock.ahead + (Date.now() - clock.since) * (clock.speed - 1);

  function change(how: Partial<typeof clock>) {
    clock = { ...clock, since: Date.now(), ahead: ahead(), ...how };
    writeFileSync(`${file}.new`, JSON.stringify(clock));
    renameSync(`${file}.new`, file);
  }
  const run = (speed: number) => change({ speed });
  run(1);

  return {
    environment: {
      // As an address: a space in the path would end it.
      NODE_OPTIONS: `--import ${new URL('./hurried-clock.mjs', import.meta.url).href}`,
      HURRIED_CLOCK: file,
    },
    run,
    /** Sets the time of day off by so many minutes, as a user does. No timer notices. */
    setWrong: (minutes: number) => change({ wrong: minutes * 60_000 }),
    /** Lets so many minutes pass in as many seconds. */
    async pass(minutes: number) {
      run(60);
      await wait(minutes * 1000);
      run(1);
    },
  };
}

// Preloaded into every program of a test, gives all of them one clock, which the test can hurry.
import { readFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { performance } from 'node:perf_hooks';
import promises from 'node:timers/promises';

const own = { now: Date.now, setTimeout, clearTimeout, setInterval, performance: performance.now.bind(performance) };
let clock;

/** Real times at which it was set, how far it was ahead then, how fast it has run since, and how wrong it is. */
function read() {
  clock = JSON.parse(readFileSync(process.env.HURRIED_CLOCK, 'utf8'));
}
read();
own.setInterval(read, 20).unref();

const ahead = () => clock.ahead + (own.now() - clock.since) * (clock.speed - 1);
Date.now = () => Math.floor(own.now() + ahead() + clock.wrong);
performance.now = () => own.performance() + ahead();

/** Looks every now and then whether its time has come, since the clock may have changed. */
class Timer {
  constructor(run, after, again) {
    Object.assign(this, { run, after: after > 0 ? after : 1, again, held: true });
    this.refresh();
  }
  refresh() {
    this.due = own.now() + ahead() + this.after;
    return this.wait();
  }
  wait() {
    own.clearTimeout(this.handle);
    const left = (this.due - own.now() - ahead()) / clock.speed;
    this.handle = own.setTimeout(() => this.look(), Math.min(left, 50));
    if (!this.held) this.handle.unref();
    return this;
  }
  look() {
    if (own.now() + ahead() < this.due) return void this.wait();
    if (this.again) this.refresh();
    this.run();
  }
  close() {
    own.clearTimeout(this.handle);
  }
  ref() {
    this.held = true;
    this.handle.ref();
    return this;
  }
  unref() {
    this.held = false;
    this.handle.unref();
    return this;
  }
  hasRef() {
    return this.held;
  }
}

globalThis.setTimeout = (run, after, ...values) => new Timer(() => run(...values), after, false);
globalThis.setInterval = (run, after, ...values) => new Timer(() => run(...values), after, true);
globalThis.clearTimeout = globalThis.clearInterval = (timer) =>
  timer instanceof Timer ? timer.close() : own.clearTimeout(timer);
promises.setTimeout = (after, value) => new Promise((done) => setTimeout(done, after, value));
syncBuiltinESMExports();

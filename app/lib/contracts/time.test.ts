/*
 * Pins the two promises of the time module: a steady clock that neither falls back nor loses slept
 * time, and intervals that share a beat. The first test replaces only the wall clock, while the
 * second runs `systemTimers` on fake timers and compares the moments of each run.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createSteadyClock, systemTimers } from './time.js';

test('an interval outlasts a clock that is set back, and counts a sleep', () => {
  const wall = vi.spyOn(Date, 'now').mockReturnValue(8 * 3_600_000);
  const now = createSteadyClock();
  const start = now();
  wall.mockReturnValue(0);
  expect(now()).toBeGreaterThanOrEqual(start);
  wall.mockReturnValue(9 * 3_600_000);
  // Rounded to seconds, since `performance.now()` really runs on between the two readings.
  expect(Math.round((now() - start) / 1000)).toBe(3600);
  wall.mockRestore();
});

test('regular work that began at different times happens together, until it is stopped', () => {
  vi.useFakeTimers({ now: 5000 });
  onTestFinished(() => void vi.useRealTimers());
  const runs: [string, number][] = [];
  const every = (name: string, milliseconds: number) =>
    systemTimers.setInterval(() => void runs.push([name, Date.now()]), milliseconds);
  every('often', 1000);
  vi.advanceTimersByTime(300);
  // Begun at 5300, it would be due at 8300; the nearest whole second is 8000, so the first wait is
  // 2700 ms.
  const stopped = every('seldom', 3000);
  const quick = every('quick', 50);
  vi.advanceTimersByTime(350);
  systemTimers.clearInterval(quick);
  vi.advanceTimersByTime(7000);
  systemTimers.clearInterval(stopped);
  vi.advanceTimersByTime(3000);
  const timesOf = (wanted: string) => runs.filter(([name]) => name === wanted).map(([, time]) => time);
  expect(timesOf('often')).toEqual([6, 7, 8, 9, 10, 11, 12, 13, 14, 15].map((second) => second * 1000));
  expect(timesOf('seldom')).toEqual([8000, 11_000]);
  expect(timesOf('quick')).toHaveLength(7);
});

import { expect, test, vi } from 'vitest';
import { createSteadyClock } from './time.js';

test('an interval outlasts a clock that is set back, and counts a sleep', () => {
  const wall = vi.spyOn(Date, 'now').mockReturnValue(8 * 3_600_000);
  const now = createSteadyClock();
  const start = now();
  wall.mockReturnValue(0);
  expect(now()).toBeGreaterThanOrEqual(start);
  wall.mockReturnValue(9 * 3_600_000);
  expect(Math.round((now() - start) / 1000)).toBe(3600);
  wall.mockRestore();
});

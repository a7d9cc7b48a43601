import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createPace, hurry } from './pace.js';

test('long work leaves the turns to a short answer, but never stands still', async () => {
  const pace = createPace();
  let slices = 0;
  let over = false;
  const work = (async () => {
    for (; !over; slices++) await pace.rest();
  })();
  const answered = hurry();
  await wait(250);
  expect(slices).toBeLessThan(5);
  await expect.poll(() => slices).toBeGreaterThan(5);
  answered();
  answered();
  await expect.poll(() => slices).toBeGreaterThan(1000);
  over = true;
  await work;
});

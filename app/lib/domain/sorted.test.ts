import { expect, test } from 'vitest';
import { createPace } from '../host/pace.js';
import { sorted } from './sorted.js';

test('a long list is sorted like a short one, and lets others go on', async () => {
  const values = Array.from({ length: 30_000 }, (_, index) => String((index * 7919) % 30_000));
  let rests = 0;
  const pace = createPace(1, () => rests++);
  expect(await sorted(values, pace)).toEqual([...values].sort());
  expect(rests).toBeGreaterThan(0);
  expect(await sorted([], pace)).toEqual([]);
});

import { afterEach, expect, test } from 'vitest';
import { localDays } from './local-days.js';

const zone = process.env.TZ;
afterEach(() => {
  if (zone === undefined) delete process.env.TZ;
  else process.env.TZ = zone;
});

test.for([
  ['UTC', '2026-03-05', '2026-03-05', '2026-03-05'],
  ['Asia/Shanghai', '2026-03-05', '2026-03-04T16:00:00.000Z', '2026-03-04T16:00:00.000Z'],
  ['America/Los_Angeles', '2026-03-05', '2026-03-05T08:00:00.000Z', '2026-03-05T08:00:00.000Z'],
  // The clocks change: a day of 23 hours and one of 25.
  ['Europe/London', '2026-03-29', '2026-03-29', '2026-03-28T23:00:00.000Z'],
  ['Europe/London', '2026-10-25', '2026-10-24T23:00:00.000Z', '2026-10-25'],
])('a day in %s, %s, is the whole local day', ([timeZone, date, from, to]) => {
  process.env.TZ = timeZone;
  expect(localDays({ from: date!, to: date! })).toEqual({ from, to });
});

test('open ends stay open', () => expect(localDays({ from: '', to: '' })).toEqual({ from: '', to: '' }));

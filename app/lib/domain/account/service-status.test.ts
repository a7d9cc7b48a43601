/*
 * Exercises the merging of status reports and the English texts drawn from a status. The status
 * helper puts the current version at 7, so each row names only what departs from that.
 */
import { expect, test } from 'vitest';
import type { ServiceStatus } from '../../contracts/desktop-status.js';
import { acceptReport, serviceAnnouncementMessage, serviceNoticeText, unknownStatus } from './service-status.js';

const status = (change: Partial<ServiceStatus>): ServiceStatus => ({ ...unknownStatus, version: 7, ...change });

// Version 6 is stale and 8 wins over maintenance; only at an equal 7 does the current phase
// decide.
test.each([
  ['normal', 'announced', 6, false],
  ['normal', 'announced', 7, true],
  ['announced', 'normal', 7, true],
  ['announced', 'maintenance', 7, true],
  ['maintenance', 'normal', 7, false],
  ['maintenance', 'announced', 7, false],
  ['maintenance', 'normal', 8, true],
  ['maintenance', 'maintenance', 6, false],
] as const)('in phase %s a report of %s %i is taken: %s', (from, phase, version, taken) => {
  const report = status({ phase, version });
  expect(acceptReport(status({ phase: from }), report)).toEqual(taken ? report : undefined);
});

test('at the same version only news count', () => {
  expect(acceptReport(status({}), status({}))).toBeUndefined();
  // The unknown member is dropped, and messages turns from undefined into null because its key is
  // present.
  expect(acceptReport(status({}), { ...status({ message: 'new' }), messages: undefined, more: 1 })).toEqual(
    status({ message: 'new', messages: null }),
  );
});

// The last row carries a new message so that it can only fail for its missing endsAt, not for
// being no news.
test.each([
  null,
  'maintenance',
  { ...status({}), phase: 'other' },
  status({ version: 7.5 }),
  status({ message: 'x'.repeat(1001) }),
  status({ startsAt: 'soon' }),
  { ...status({ message: 'new' }), endsAt: undefined },
])('invalid report %#', (report) => {
  expect(acceptReport(status({}), report)).toBeUndefined();
});

// A null messages hides message altogether, so the second row gets the standard text. The fourth
// is passed over because a single Han character is enough.
test.each([
  [{ message: ' Back soon. ' }, 'Back soon.'],
  [{ message: 'Back soon.', messages: null }, /^Tavirn is undergoing/],
  [{ message: '稍后', messages: { en: 'Back soon.' } }, 'Back soon.'],
  [{ message: 'Back 稍后', phase: 'announced' as const }, /^We’re planning/],
])('announcement %#', (change, text) => {
  expect(serviceAnnouncementMessage(status(change))).toMatch(text);
});

// 30 seconds round up to 1 minute, 25 hours make 1,500, and an end before the start counts as
// unknown.
test.each([
  ['2026-01-05T09:00:00Z', '2026-01-05T10:30:00Z', 'Estimated duration: 90 minutes'],
  ['2026-01-05T09:00:00Z', '2026-01-05T09:00:30Z', 'Estimated duration: 1 minute'],
  ['2026-01-05T09:00:00Z', '2026-01-06T10:00:00Z', 'Estimated duration: 1,500 minutes'],
  ['2026-01-05T09:00:00Z', '2026-01-05T08:00:00Z', 'Estimated duration: To be confirmed'],
  ['2026-01-05T09:00:00Z', null, 'Estimated duration: To be confirmed'],
])('from %s to %s', (startsAt, endsAt, text) => {
  expect(serviceNoticeText(status({ phase: 'maintenance', startsAt, endsAt }))).toBe(text);
  const announced = serviceNoticeText(status({ phase: 'announced', startsAt, endsAt }));
  // Day and hour depend on the time zone of the machine, so the pattern fixes only their shape.
  expect(announced).toMatch(/^Tavirn maintenance is scheduled for January \d.*\d\d:\d\d.*GMT.*\. Estimated/);
  expect(announced).toContain(`${text}.`);
});

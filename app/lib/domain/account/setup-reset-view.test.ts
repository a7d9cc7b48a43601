/*
 * Checks that deviceSnapshot returns the very same object without a reset, and after one replaces
 * only the reminder settings, leaving repositories alone.
 */
import { expect, test } from 'vitest';
import { deviceSnapshot } from './setup-reset-view.js';

test('reminder settings read as unset only after a reset', () => {
  const state = { default_contact: 'old', notifications_enabled: true, repositories: {} };
  expect(deviceSnapshot(state, {})).toBe(state);
  expect(deviceSnapshot(state, { notificationsReset: true })).toEqual({
    default_contact: '',
    notifications_enabled: false,
    repositories: {},
  });
});

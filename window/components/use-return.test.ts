/*
 * Drives the composable with window events and a fake clock, and counts how often it reads. Each
 * test mounts a component of its own, since the listeners come with mounting and go with
 * unmounting.
 */
import { mount } from '@vue/test-utils';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { useReturn } from './use-return.js';

const read = vi.fn();
const happens = (name: string) => window.dispatchEvent(new Event(name));

beforeEach(() => {
  vi.useFakeTimers();
  read.mockReset();
  const shown = mount({ setup: () => useReturn(read), template: '<p />' });
  onTestFinished(() => {
    shown.unmount();
    vi.useRealTimers();
  });
});

test('reads once for each return, however often the window reports it', () => {
  happens('focus');
  vi.advanceTimersByTime(90);
  // Starts the 100 ms anew: 189 ms after the first focus there is still no read.
  happens('focus');
  vi.advanceTimersByTime(99);
  expect(read).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(read).toHaveBeenCalledOnce();
});

test('a pressed button gets its click first', () => {
  happens('focus');
  happens('pointerdown');
  // The wait ends during the press, so the read is put off until the release, and then by one more
  // timer.
  vi.advanceTimersByTime(500);
  happens('pointerup');
  expect(read).not.toHaveBeenCalled();
  vi.advanceTimersByTime(0);
  expect(read).toHaveBeenCalledOnce();
});

test('nothing is read for a window that nobody sees', () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  happens('focus');
  vi.advanceTimersByTime(200);
  expect(read).not.toHaveBeenCalled();
  hidden.mockRestore();
  document.dispatchEvent(new Event('visibilitychange'));
  vi.advanceTimersByTime(100);
  expect(read).toHaveBeenCalledOnce();
});

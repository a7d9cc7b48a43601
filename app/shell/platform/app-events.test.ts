/*
 * Drives the application's events with one pretend window and notes what happens in a single list,
 * so that each test can compare the order of the steps. The window reports its own closing back to
 * the events, as a real one would, which makes `close` and `windowClosed` run inside `quit`.
 */
import { expect, test } from 'vitest';
import { createAppEvents } from './app-events.js';

function scene({ held = false } = {}) {
  const happened: string[] = [];
  const window = {
    destroyed: false,
    close() {
      happened.push('close');
      // Marked before it is reported: `windowClosed` looks for windows that aren't destroyed and
      // would otherwise do nothing.
      if (!held) window.destroyed = true;
      if (!held) events.windowClosed();
      return !held;
    },
  };
  const events = createAppEvents({ windows: () => [window], end: (code) => void happened.push(`end ${code}`) });
  events.on('quitRequest', () => void happened.push('request'));
  events.on('quitting', () => void happened.push('quitting'));
  return { events, happened, window };
}

test('quitting asks, closes the windows, says so and ends', () => {
  const { events, happened } = scene();
  events.quit();
  // `closing` stays true after a finished quit, so the second call adds nothing.
  events.quit();
  expect(happened).toEqual(['request', 'close', 'quitting', 'end 0']);
});

test('a held request stops everything, and only a hold within the event counts', () => {
  const { events, happened } = scene();
  let late: (() => void) | undefined;
  const off = events.on('quitRequest', (event) => {
    late = () => event.prevent();
    event.prevent();
  });
  events.quit();
  expect(happened).toEqual(['request']);
  off();
  // By now `held` has set `open` to false, so this `prevent` has no effect and the next quit goes
  // through.
  late!();
  events.quit();
  expect(happened.slice(1)).toEqual(['request', 'close', 'quitting', 'end 0']);
});

test('a held window keeps the application, which can quit later', () => {
  const { events, happened } = scene({ held: true });
  events.quit();
  // The held window made `quit` return early, and its `finally` reset `closing`; without that this
  // second request would be ignored.
  events.quit();
  expect(happened).toEqual(['request', 'close', 'request', 'close']);
});

test('without its last window the application quits, unless someone listens for that', () => {
  const { events, happened, window } = scene();
  const off = events.on('allWindowsClosed', () => void happened.push('all closed'));
  window.close();
  expect(happened).toEqual(['close', 'all closed']);
  off();
  // The window is already destroyed, so the quit that follows notes no second "close".
  events.windowClosed();
  expect(happened.slice(2)).toEqual(['request', 'quitting', 'end 0']);
});

import { expect, test } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import type { ShellWindow } from '../../../shell/shell.js';
import { createWindowPresence } from './window-presence.js';

function setUp() {
  const clock = heldClock();
  const seen = { window: 'shown', dock: 'shown', focused: 0, dockHides: [] as number[] };
  const control = { canHideDock: true, dockShown: async () => {} };
  const window = {
    destroyed: false,
    minimized: false,
    show: () => (seen.window = 'shown'),
    hide: () => (seen.window = 'hidden'),
    focus: () => seen.focused++,
  } as unknown as ShellWindow;
  const presence = createWindowPresence({
    dock: {
      async show() {
        await control.dockShown();
        seen.dock = 'shown';
      },
      hide() {
        seen.dock = 'hidden';
        seen.dockHides.push(clock.now());
      },
    },
    currentWindow: () => window,
    canHideDock: () => control.canHideDock,
    now: clock.now,
    schedule: clock.timers.setTimeout,
    cancel: clock.timers.clearTimeout,
  });
  return { clock, seen, control, presence };
}

test('Dock hides keep their distance, and showing in between wins', async () => {
  const { clock, seen, presence } = setUp();
  presence.hide();
  expect([seen.window, seen.dock]).toEqual(['hidden', 'hidden']);
  await presence.show();
  presence.hide();
  expect(seen.dock).toBe('shown');
  await presence.show();
  await clock.advance(2000);
  expect([seen.window, seen.dock, seen.focused]).toEqual(['shown', 'shown', 2]);

  presence.hide();
  await presence.show();
  presence.hide();
  await clock.advance(1100);
  expect(seen.dockHides.at(-1)! - seen.dockHides.at(-2)!).toBe(1100);
  expect(clock.pending).toBe(0);
});

test('hiding while the Dock is still being shown ends hidden and without the focus', async () => {
  const { clock, seen, control, presence } = setUp();
  let dockShown = () => {};
  control.dockShown = () => new Promise((done) => (dockShown = done));
  const showing = presence.show();
  presence.hide();
  dockShown();
  await showing;
  expect([seen.window, seen.dock, seen.focused]).toEqual(['hidden', 'shown', 0]);
  await clock.advance(1100);
  expect(seen.dock).toBe('hidden');
});

test('the Dock icon stays while it is the only way back', async () => {
  const { clock, seen, control, presence } = setUp();
  presence.hide();
  await presence.show();
  presence.hide();
  control.canHideDock = false;
  await clock.advance(2000);
  presence.hide();
  expect([seen.window, seen.dock]).toEqual(['hidden', 'shown']);
});

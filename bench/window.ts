import type { Page } from 'playwright-core';
import { openBuiltWindow, type BuiltWindow } from '../test/support/window/built-window.js';
import type { ScriptedMain } from '../test/support/window/scripted/main-process.js';
import { judgeFigure, median, type Figure } from './measure.js';

const frame = 1000 / 60;
const rounds = 7;
const idleSeconds = 10;

/** The built page in the system's Chromium, with a scripted main process that answers at once. */
export async function run(): Promise<boolean> {
  const built = await openBuiltWindow();
  try {
    const figures: Figure[] = [
      { name: 'painted page to usable sign-in', value: await usually(() => signIn(built)), goal: 100, unit: 'ms' },
      { name: 'a page, the first time', value: await usually(() => openPage(built, 1)), goal: 2 * frame, unit: 'ms' },
      { name: 'a page, later', value: await usually(() => openPage(built, 3)), goal: frame, unit: 'ms' },
      {
        name: 'an event, the first time',
        value: await usually(() => openEvent(built, 1)),
        goal: 2 * frame,
        unit: 'ms',
      },
      { name: 'an event, later', value: await usually(() => openEvent(built, 3)), goal: frame, unit: 'ms' },
      { name: 'the next page of events', value: await usually(() => turnPage(built)), goal: 2 * frame, unit: 'ms' },
      { name: 'a hidden page', value: await hiddenRequests(built), goal: 0, unit: 'requests' },
      { name: 'an idle window', value: await idleShare(built), goal: 1, unit: '% of a core' },
      { name: 'script of the page', value: built.scriptBytes / 1000, goal: 400, unit: 'kB' },
    ];
    return figures.map(judgeFigure).every(Boolean);
  } finally {
    await built.stop();
  }
}

async function usually(measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let round = 0; round < rounds; round++) values.push(await measure());
  return median(values);
}

async function withPage<Answer>(
  built: BuiltWindow,
  query: string,
  task: (page: Page) => Promise<Answer>,
  prepare?: () => void,
) {
  const { page } = await built.open(query, {}, prepare);
  try {
    return await task(page);
  } finally {
    await page.close();
  }
}

/** From the first paint to the frame in which the button can be pressed. */
const signIn = (built: BuiltWindow) =>
  withPage(
    built,
    'state=signin',
    async (page) => {
      await page.waitForFunction(() => performance.getEntriesByName('usable').length);
      return page.evaluate(() => {
        const [painted] = performance.getEntriesByName('first-paint');
        const [usable] = performance.getEntriesByName('usable');
        return Math.max(0, usable!.startTime - painted!.startTime);
      });
    },
    () => {
      const observer = new MutationObserver(() => {
        if (!document.querySelector('.button.primary:enabled')) return;
        observer.disconnect();
        requestAnimationFrame(() => performance.mark('usable'));
      });
      observer.observe(document, { childList: true, subtree: true, attributes: true });
    },
  );

/** The work between a click and what it was for, laid out. */
const work = (page: Page, button: string, shown: string) =>
  page.evaluate(
    async ([pressed, wanted]) => {
      const begun = performance.now();
      document.querySelector<HTMLElement>(pressed)!.click();
      while (!document.querySelector(wanted)) {
        if (performance.now() - begun > 1000) throw new Error(`Nothing came: ${wanted}`);
        await Promise.resolve();
      }
      document.body.getBoundingClientRect();
      return performance.now() - begun;
    },
    [button, shown] as const,
  );

/** The last of several times: what has run before is compiled. */
async function lastOf(times: number, measure: () => Promise<number>, leave: () => Promise<void>): Promise<number> {
  for (let earlier = 1; earlier < times; earlier++) {
    await measure();
    await leave();
  }
  return measure();
}

const openPage = (built: BuiltWindow, times: number) =>
  withPage(built, 'state=home', async (page) => {
    await page.locator('.nav-row').nth(1).waitFor();
    // The screens come while nothing else is to do.
    await page.waitForTimeout(1000);
    const open = () => work(page, '.nav-row:nth-child(2)', '[data-integration]');
    return lastOf(times, open, async () => {
      await page.locator('.nav-row').first().click();
      await page.waitForTimeout(300);
    });
  });

const inEvents = (built: BuiltWindow, task: (page: Page) => Promise<number>) =>
  withPage(built, 'state=home&locale=en', async (page) => {
    await page.getByRole('button', { name: 'Event history' }).click();
    await page.locator('[data-row]').first().waitFor();
    await page.waitForTimeout(300);
    return task(page);
  });
const turnPage = (built: BuiltWindow) =>
  inEvents(built, (page) => work(page, '[aria-label="Next Page"]', '[data-place=old-14]'));
const openEvent = (built: BuiltWindow, times: number) =>
  inEvents(built, (page) => {
    const open = () => work(page, '[data-row]', '[role=dialog]');
    return lastOf(times, open, async () => {
      await page.keyboard.press('Escape');
      await page.waitForTimeout(300);
    });
  });

/** What the event history still asks for while nobody sees it, although news arrives. */
const hiddenRequests = (built: BuiltWindow) =>
  withPage(built, 'state=home&locale=en', async (page) => {
    await page.getByRole('button', { name: 'Event history' }).click();
    await page.locator('[data-row]').first().waitFor();
    await page.waitForTimeout(300);
    return page.evaluate(async () => {
      const { scripted } = window as unknown as { scripted: ScriptedMain };
      Object.defineProperty(document, 'visibilityState', { value: 'hidden' });
      const before = scripted.calls.length;
      for (let count = 0; count < 11; count += 1) {
        scripted.publish('events.changed');
        await new Promise((next) => setTimeout(next, 1000));
      }
      return scripted.calls.slice(before).filter(([name]) => name !== 'status').length;
    });
  });

/** What an idle window costs, all processes of the browser together, beyond an empty page. */
async function idleShare(built: BuiltWindow): Promise<number> {
  const empty = await withPage(built, 'state=stopped', async (page) => {
    await page.goto('about:blank');
    return processorShare(built, page);
  });
  return Math.max(0, (await withPage(built, 'state=stopped', (page) => processorShare(built, page))) - empty);
}

async function processorShare({ browser }: BuiltWindow, page: Page): Promise<number> {
  const session = await browser.newBrowserCDPSession();
  const used = async () => {
    const { processInfo } = await session.send('SystemInfo.getProcessInfo');
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
  };
  await page.waitForTimeout(3000);
  const before = await used();
  await page.waitForTimeout(idleSeconds * 1000);
  return ((await used()) - before) * (100 / idleSeconds);
}

import type { Page } from 'playwright-core';
import { openBuiltWindow, type BuiltWindow } from '../test/support/built-window.js';

const frame = 1000 / 60;
const rounds = 7;
const idleSeconds = 10;

interface Figure {
  name: string;
  value: number;
  goal: number;
  unit: string;
}

/** The built page in the system's Chromium, with a scripted main process that answers at once. */
export async function run(_args: string[]): Promise<boolean> {
  const built = await openBuiltWindow();
  try {
    const figures: Figure[] = [
      { name: 'painted page to usable sign-in', value: await median(() => signIn(built)), goal: 100, unit: 'ms' },
      { name: 'a click answered', value: await median(() => click(built)), goal: frame, unit: 'ms' },
      { name: 'an idle window', value: await idleShare(built), goal: 1, unit: '% of a core' },
      { name: 'script of the page', value: built.scriptBytes / 1000, goal: 400, unit: 'kB' },
    ];
    for (const { name, value, goal, unit } of figures) {
      const verdict = value <= goal ? 'holds' : 'MISSED';
      console.log(
        `${name.padEnd(32)} ${value.toFixed(1).padStart(7)} ${unit.padEnd(12)} goal ${goal.toFixed(0)}  ${verdict}`,
      );
    }
    return figures.every(({ value, goal }) => value <= goal);
  } finally {
    await built.stop();
  }
}

async function median(measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let round = 0; round < rounds; round++) values.push(await measure());
  return values.sort((a, b) => a - b)[Math.floor(rounds / 2)]!;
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

/** The work between a click on the navigation and the next page, laid out. */
const click = (built: BuiltWindow) =>
  withPage(built, 'state=home', async (page) => {
    await page.locator('.nav-row').nth(1).waitFor();
    await page.waitForTimeout(300);
    return page.evaluate(async () => {
      const button = document.querySelectorAll<HTMLElement>('.nav-row')[1]!;
      const begun = performance.now();
      button.click();
      await Promise.resolve();
      document.body.getBoundingClientRect();
      return performance.now() - begun;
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

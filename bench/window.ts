/*
 * Drives the built page in a browser against a scripted main process and judges how quick and how
 * quiet it is. Clicks are timed by code that runs inside the page, so the way between this process
 * and the browser isn't part of the figure. Other measurements count the requests of hidden pages,
 * the drawings of a waiting panel and the processor time of an idle window. Most open a page of
 * their own through one helper that closes it again, and the browser is stopped at the end even
 * after a failure.
 */
import type { Page } from 'playwright-core';
import { openBuiltWindow, type BuiltWindow } from '../test/support/window/built-window.js';
import type { ConnectionScene } from '../test/support/window/scripted/connection-data.js';
import type { ScriptedMain } from '../test/support/window/scripted/main-process.js';
import { judge, judgeFigure, median, type Figure } from './measure.js';

const rounds = 7;
const idleSeconds = 10;

/** The built page in the system's Chromium, with a scripted main process that answers at once. */
export async function run(): Promise<boolean> {
  const built = await openBuiltWindow();
  try {
    // The entries are awaited one after the other, so no measurement competes with another for the
    // processor.
    const figures: Figure[] = [
      { name: 'painted page to usable login', value: await usually(() => signIn(built)), unit: 'ms' },
      { name: 'a page, the first time', value: await usually(() => openPage(built, 1)), unit: 'ms' },
      { name: 'a page, later', value: await usually(() => openPage(built, 3)), unit: 'ms' },
      { name: 'an event, the first time', value: await usually(() => openEvent(built, 1)), unit: 'ms' },
      { name: 'an event, later', value: await usually(() => openEvent(built, 3)), unit: 'ms' },
      { name: 'the next page of events', value: await usually(() => turnPage(built)), unit: 'ms' },
      { name: 'a hidden page', value: await hiddenRequests(built), goal: 0, unit: 'requests' },
      { name: 'a code that waits', value: await drawnWhileWaiting(built), goal: 0, unit: 'drawings' },
      { name: 'an idle window', value: await idleShare(built), unit: '% of a core' },
      { name: 'script of the page', value: built.scriptBytes / 1000, goal: 450, unit: 'kB' },
    ];
    const panel = { name: 'a panel with 500 websites', ...(await manyWebsites(built)), ratio: 3 };
    const news = { name: 'news of 2,000 repositories', ...(await manyRepositories(built)), ratio: 8 };
    // The whole array is judged before its results are combined, so a figure that fails early
    // doesn't keep the rest from being judged.
    return [...figures.map(judgeFigure), judge(panel), judge(news)].every(Boolean);
  } finally {
    await built.stop();
  }
}

/**
 * The median keeps a single slow round from moving the figure.
 */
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
    // The await holds the page open until the task has settled; otherwise it would be closed under
    // it.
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
      // The length stays 0, which counts as false, until the observer below has set its mark.
      await page.waitForFunction(() => performance.getEntriesByName('usable').length);
      return page.evaluate(() => {
        const [painted] = performance.getEntriesByName('first-paint');
        const [usable] = performance.getEntriesByName('usable');
        // Both times come from the clock of the page. A button that is usable before the first
        // paint gives 0, not a negative time.
        return Math.max(0, usable!.startTime - painted!.startTime);
      });
    },
    () => {
      // The button may appear or merely become enabled, so nodes and attributes are both watched.
      // The observer stops at the first match, which keeps the mark unique.
      const observer = new MutationObserver(() => {
        if (!document.querySelector('.button.primary:enabled')) return;
        observer.disconnect();
        // The change is reported before it is drawn; the callback puts the mark into the frame
        // that is about to show it.
        requestAnimationFrame(() => performance.mark('usable'));
      });
      observer.observe(document, { childList: true, subtree: true, attributes: true });
    },
  );

/** The work between a click and what it was for, laid out. */
const work = (page: Page, button: string, shown: string) =>
  page.evaluate(
    async ([pressed, wanted]) => {
      // The wanted element must not exist yet. If it did, the loop below would end at once and
      // only the click would be timed.
      const begun = performance.now();
      document.querySelector<HTMLElement>(pressed)!.click();
      while (!document.querySelector(wanted)) {
        if (performance.now() - begun > 1000) throw new Error(`Nothing came: ${wanted}`);
        // This gives way to microtasks only, and that is where Vue applies its updates. A timer
        // would add its own delay to the figure. It also means that anything that needs a timer or
        // the network can't arrive here, and ends in the error above after a second.
        await Promise.resolve();
      }
      // Asking for a box makes the browser work out the layout now, so that the time includes it.
      document.body.getBoundingClientRect();
      return performance.now() - begun;
    },
    [button, shown] as const,
  );

/** The last of several times: what has run before is compiled. */
async function lastOf(times: number, measure: () => Promise<number>, leave: () => Promise<void>): Promise<number> {
  // With 1 the loop is skipped and the very first run counts. With 3, two runs are made and undone
  // before the one that counts.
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
      // The measured screen has to be left, or the next round would find it already open.
      await page.locator('.nav-row').first().click();
      await page.waitForTimeout(300);
    });
  });

const inEvents = (built: BuiltWindow, task: (page: Page) => Promise<number>) =>
  withPage(built, 'state=home&locale=en', async (page) => {
    await page.getByRole('button', { name: 'Event history' }).click();
    await page.locator('[data-row]').first().waitFor();
    // Gives work that follows the first rows time to finish before the clock starts.
    await page.waitForTimeout(300);
    return task(page);
  });
const turnPage = (built: BuiltWindow) =>
  inEvents(built, (page) => work(page, '[aria-label="Next Page"]', '[data-place=old-14]'));
const openEvent = (built: BuiltWindow, times: number) =>
  inEvents(built, (page) => {
    const open = () => work(page, '[data-row]', '[role=dialog]');
    return lastOf(times, open, async () => {
      // The dialog has to be gone before the next round, which waits for one to appear.
      await page.keyboard.press('Escape');
      await page.waitForTimeout(300);
    });
  });

/**
 * Without the exact match, a short name such as "Add" would also find buttons that merely contain
 * it.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first().click();

const openPanel = async (page: Page, platform: string) => {
  await press(page, 'Integrations');
  // Most platforms stand on the second page of the catalogue, which a press by hand would have to turn to.
  await page.locator(`[data-integration=${platform}]`).dispatchEvent('click');
};

/** Screens that follow what goes on. The first three wait for the service, the browser and a phone. */
const living: ((page: Page) => Promise<unknown>)[] = [
  async (page) => {
    // Each entry of this list ends only when its waiting state can be seen, so what is counted
    // afterwards belongs to that state.
    await openPanel(page, 'websub');
    await page.getByRole('textbox').fill('https://example.com/feed');
    await press(page, 'Add');
    await page.getByText('Setting up…').waitFor();
  },
  async (page) => {
    await openPanel(page, 'linear');
    await press(page, 'Connect');
    await page.getByText('Approve access in your browser.').waitFor();
  },
  showCode,
  async (page) => {
    await press(page, 'Notifications');
    await page.getByRole('switch').waitFor();
  },
  ...['Collab', 'Event history'].map((list) => async (page: Page) => {
    await press(page, list);
    await page.locator('[data-row]').first().waitFor();
  }),
  inBrowser('github', 'empty', 'Connect GitHub'),
  inBrowser('github', 'connected', 'Modify GitHub Authorization Scope'),
  inBrowser('github', 'connected', 'Revoke access', 'Open GitHub'),
  inBrowser('gitee', 'empty', 'Connect Gitee'),
  inBrowser('gitlab', 'empty', 'Connect GitLab.com'),
  inBrowser('notion', 'empty', 'Connect Notion'),
];

const showConnections = (page: Page, scene: ConnectionScene) =>
  page.evaluate((name) => {
    const { scripted } = window as unknown as { scripted: ScriptedMain };
    // The data changes before the news goes out, so a page that asks again because of the news
    // gets the new scene.
    scripted.connections.show(name);
    scripted.publish('connections.changed');
  }, scene);

/** The user has left for a page that these buttons open. */
function inBrowser(platform: string, scene: ConnectionScene, ...names: string[]) {
  return async (page: Page) => {
    await openPanel(page, platform);
    await showConnections(page, scene);
    // The order matters: a later button may only appear once the one before it has been pressed.
    for (const name of names) await press(page, name);
    await page.locator('.browser-step').waitFor();
  };
}

/**
 * The list above uses this function and inBrowser while the module is still loading. Function
 * declarations are ready by then; constants defined down here would not be.
 */
async function showCode(page: Page) {
  await openPanel(page, 'lark');
  await press(page, 'Scan the QR code to get started');
  await page.getByRole('img', { name: 'Lark app authorization QR code' }).waitFor();
}

/** What these still ask for while nobody sees them, although news arrives. */
async function hiddenRequests(built: BuiltWindow): Promise<number> {
  const asked: Promise<number>[] = [];
  for (const open of living) {
    const { page } = await built.open('state=home&locale=en');
    await open(page);
    await page.waitForTimeout(300);
    // Not awaited on purpose of time: the next page is opened while this one counts. Twelve
    // screens of eleven seconds each would otherwise take more than two minutes.
    const requests = page.evaluate(async () => {
      const { scripted } = window as unknown as { scripted: ScriptedMain };
      // A property on the document itself covers the inherited one, so code that reads either of
      // these two finds the page hidden.
      Object.defineProperty(document, 'visibilityState', { value: 'hidden' });
      Object.defineProperty(document, 'hidden', { value: true });
      // What the screen asked for while it was opening is not counted.
      const before = scripted.calls.length;
      for (let count = 0; count < 11; count += 1) {
        scripted.publish('events.changed');
        scripted.publish('collaboration.changed');
        window.dispatchEvent(new Event('focus'));
        await new Promise((next) => setTimeout(next, 1000));
      }
      // Calls named status are left out; every other call since the page was hidden counts.
      return scripted.calls.slice(before).filter(([name]) => name !== 'status').length;
    });
    // The page is closed once its count is in, or has failed, and not before.
    asked.push(requests.finally(() => page.close()));
  }
  return (await Promise.all(asked)).reduce((sum, requests) => sum + requests);
}

/** How often the components of a panel are drawn while it shows a code for a phone. */
const drawnWhileWaiting = (built: BuiltWindow) =>
  withPage(built, 'state=home&locale=en', async (page) => {
    await showCode(page);
    await page.waitForTimeout(300);
    return page.evaluate(async () => {
      let drawn = 0;
      // Vue tells nobody of its drawings in a built page, but what it keeps of the last one leads to each component.
      const nodes = [document.querySelector<any>('#app')._vnode];
      // The list grows while it is walked. A for loop over an array also reaches what is pushed
      // meanwhile, so the whole tree is visited without recursion.
      for (const node of nodes) {
        const own = node?.component;
        // A component leads on to what it last drew, an element or fragment to its children.
        if (own) nodes.push(own.subTree);
        else if (Array.isArray(node?.children)) nodes.push(...node.children);
        // Components outside the page area are passed through to reach those inside, but their
        // drawings don't count.
        if (!own || !document.querySelector('.page')!.contains(own.subTree.el)) continue;
        const { render } = own;
        // Vue calls the render function of the instance at every update, so each redraw adds one.
        // The original still does the drawing.
        own.render = (...args: unknown[]) => {
          drawn += 1;
          return render(...args);
        };
      }
      await new Promise((next) => setTimeout(next, 11_000));
      return drawn;
    });
  });

/** From a press to the panel, beside as many rows that are only elements. */
async function manyWebsites(built: BuiltWindow) {
  const times = { own: [] as number[], floor: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    // Every round gets a new page, so the 500 websites of one round don't pile up in the next.
    await withPage(built, 'state=home&locale=en', async (page) => {
      await openPanel(page, 'websub');
      await page.evaluate(async () => {
        const { tavirn, scripted } = window as unknown as { tavirn: any; scripted: ScriptedMain };
        const add = '/api/v1/connections/desktop/websub/add';
        for (let site = 0; site < 500; site++) await tavirn.api(add, { url: `https://example.com/${site}` });
        await new Promise((next) => setTimeout(next, 2100));
        scripted.publish('connections.changed');
      });
      // nth counts from 0, so this is the 500th ready website, while nth-child below counts from
      // 1.
      await page.getByText('Receiving ready').nth(499).waitFor();
      await press(page, 'Back to integrations');
      await page.waitForTimeout(300);
      times.own.push(await work(page, '[data-integration=websub]', '.scope-row:nth-child(500)'));
      times.floor.push(
        await page.evaluate(() => {
          const list = document.querySelector('.scope-row')!.parentElement!;
          const row = list.firstElementChild!.outerHTML;
          // The real list is removed and the layout brought up to date before the clock starts, so
          // the floor holds only the building and placing of 500 plain rows.
          list.remove();
          document.body.getBoundingClientRect();
          const begun = performance.now();
          list.innerHTML = row.repeat(500);
          document.querySelector('.page')!.append(list);
          document.body.getBoundingClientRect();
          return performance.now() - begun;
        }),
      );
    });
  }
  return times;
}

/** From the answer to the list that shows it, beside reading its text. */
const manyRepositories = (built: BuiltWindow) =>
  withPage(built, 'state=home&locale=en', async (page) => {
    await openPanel(page, 'github');
    await showConnections(page, 'connected');
    await page.getByText('ann/garden', { exact: true }).waitFor();
    // The function runs in the browser, where the constants of this module don't exist, so the
    // number of rounds, 21, is handed over as an argument.
    return page.evaluate(async (count) => {
      const { scripted } = window as unknown as { scripted: ScriptedMain };
      const repositories = Array.from({ length: 2000 }, (_, id) => ({
        id,
        repo: `acme/part-${id}`,
        installation_id: 4,
      }));
      scripted.connections.change({ repositories: Object.fromEntries(repositories.map((one) => [one.id, one])) });
      const text = JSON.stringify(await scripted.tavirn.api('/api/v1/state'));
      const times = { own: [] as number[], floor: [] as number[] };
      for (let round = 0; round < count; round++) {
        const begun = performance.now();
        JSON.parse(text);
        const parsed = performance.now();
        await scripted.tavirn.api('/api/v1/state');
        const answered = performance.now();
        scripted.publish('connections.changed');
        // A timer runs after the pending microtasks, so the page can take in the answer and update
        // before the layout is forced.
        await new Promise((next) => setTimeout(next));
        document.body.getBoundingClientRect();
        times.floor.push(parsed - begun);
        // The page fetches the state itself after the news, so the time of one such answer is
        // taken off. If parsing takes 2 ms, the answer 5 ms and the news 30 ms until the layout,
        // the floor is 2 and the own time 25.
        times.own.push(performance.now() - answered - (answered - parsed));
      }
      return times;
    }, rounds * 3);
  });

/** What an idle window costs, all processes of the browser together, beyond an empty page. */
async function idleShare(built: BuiltWindow): Promise<number> {
  // An empty page in the same browser shows what the browser uses by itself. That share is
  // subtracted, and a result below zero counts as 0.
  const empty = await withPage(built, 'state=stopped', async (page) => {
    await page.goto('about:blank');
    return processorShare(built, page);
  });
  return Math.max(0, (await withPage(built, 'state=stopped', (page) => processorShare(built, page))) - empty);
}

async function processorShare({ browser }: BuiltWindow, page: Page): Promise<number> {
  // The session belongs to the browser, not to one page, so the sum covers all of its processes.
  const session = await browser.newBrowserCDPSession();
  const used = async () => {
    const { processInfo } = await session.send('SystemInfo.getProcessInfo');
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
  };
  // The work of loading should be over before the first reading.
  await page.waitForTimeout(3000);
  const before = await used();
  await page.waitForTimeout(idleSeconds * 1000);
  // The processor time is in seconds: 0.5 s used within 10 s is 0.5 times 10, or 5 % of a core.
  return ((await used()) - before) * (100 / idleSeconds);
}

import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, type expect as Expect } from 'vitest';
import { openBuiltWindow, type BuiltWindow } from './built-window.js';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** One browser with the built page for all tests of a file. */
export function sharedWindow(): () => BuiltWindow {
  let built: BuiltWindow;
  beforeAll(async () => {
    built = await openBuiltWindow();
  });
  afterAll(() => built.stop());
  return () => built;
}

/** What on the page people with a screen reader or weak eyes would stumble over. */
export async function brokenRules(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe);
  return page.evaluate(async () => {
    const { violations } = await (window as any).axe.run();
    return violations.flatMap((rule: any) => rule.nodes.map((node: any) => `${rule.id}: ${node.html}`));
  });
}

/** Whether anything lies beyond the page's edge. */
export const isWide = (page: Page) => page.evaluate(() => document.documentElement.scrollWidth > window.innerWidth);

/** Left by an examination: a page that has read the scripts before is there much sooner. */
const rested = new WeakMap<BuiltWindow, Awaited<ReturnType<BuiltWindow['open']>>[]>();

async function openSmall(built: BuiltWindow, query: string) {
  const left = rested.get(built)?.pop();
  if (!left) return built.open(query, { reducedMotion: 'reduce', viewport: { width: 760, height: 560 } });
  await left.page.evaluate(() => localStorage.clear());
  await left.show(query);
  return left;
}

/** Looks at a page in a small window, once it has been used: no broken rule, no error, nothing beyond its edge. */
export async function examine(
  built: BuiltWindow,
  expect: typeof Expect,
  query: string,
  use: (page: Page) => Promise<unknown>,
) {
  const opened = await openSmall(built, query);
  const { page, problems } = opened;
  await use(page);
  const violations = await brokenRules(page);
  const wide = await isWide(page);
  expect({ query, violations, problems, wide }).toEqual({ query, violations: [], problems: [], wide: false });
  rested.set(built, [...(rested.get(built) ?? []), opened]);
}

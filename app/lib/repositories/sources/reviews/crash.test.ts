import { once } from 'node:events';
import SQLite from 'better-sqlite3';
import { expect } from 'vitest';
import { chanceTest } from '../../../../../test/support/chance.js';
import { reviewStore, round, target } from '../../../../../test/support/store/reviews.js';
import { bundle, ended, startWith } from '../../../../../test/support/store/run.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import * as reviews from './index.js';

chanceTest('the application and the Bridge write at once, and either may end at any moment', async (chance) => {
  const statePath = `${temporaryFolder()}/bridge.json.state`;
  const context = reviewStore(statePath);
  reviews.saveRound(context, { id: round, requestId: '', target, url: 'https://shop.test/', prefix: '/', title: '' });
  const script = await bundle('review-process.ts', temporaryFolder());

  let wasAnswered = false;

  async function endSuddenly(role: string): Promise<string[]> {
    const said: string[] = [];
    for (let life = 0; life < 4 || !wasAnswered; life++) {
      const child = startWith(script, statePath, role);
      const end = ended(child);
      await once(child.stdout, 'data');
      await new Promise((next) => setTimeout(next, chance() * 400));
      child.kill('SIGKILL');
      const { killed, output } = await end;
      expect(killed).toBe(true);
      wasAnswered ||= output.includes('answered');
      said.push(...output.split('\n').slice(0, -1));
    }
    return said;
  }
  const said = (await Promise.all(['bridge', 'desktop'].map(endSuddenly))).flat();
  const told = (what: string) => said.flatMap((line) => (line.startsWith(what) ? [line.slice(what.length + 1)] : []));

  const db = new SQLite(reviews.reviewFile(context));
  const found = (sql: string) => db.prepare(sql).pluck().all() as string[];
  const [jobs, done] = [found('SELECT feedback FROM jobs'), found(`SELECT ref FROM jobs WHERE phase = 'done'`)];
  const answered = found(`SELECT ref FROM reports WHERE payload LIKE '%completed%'`);
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok');
  db.close();
  expect(jobs).toEqual(expect.arrayContaining(told('saved')));
  expect(jobs).toHaveLength(new Set(jobs).size);
  expect(done.sort()).toEqual(answered.sort());
  expect(done).toEqual(expect.arrayContaining(told('answered')));
});

// `npm run comment -- URL "TEXT"`: somebody writes something about what an agent has made.
import { existsSync, readFileSync } from 'node:fs';
import { main, Sorry } from './run.mjs';
import { runningNote } from './setup.mjs';

await main(async () => {
  const [url, ...words] = process.argv.slice(2);
  if (!words.length) throw new Sorry('Say what it is about, and what to write: npm run comment -- URL "TEXT"');
  const answer = existsSync(runningNote) && (await post({ url, text: words.join(' '), author: 'Ana' }));
  if (!answer) throw new Sorry('Start Tavirn first, with `npm start` in another terminal.');
  if (!answer.ok) throw new Sorry(`The service answered: ${await answer.text()}`);
  console.log(`Ana has commented on ${url}`);
});

async function post(comment) {
  const { address } = JSON.parse(readFileSync(runningNote, 'utf8'));
  const body = JSON.stringify(comment);
  const headers = { 'content-type': 'application/json' };
  return fetch(`${address}/control/comment`, { method: 'POST', headers, body }).catch(() => undefined);
}

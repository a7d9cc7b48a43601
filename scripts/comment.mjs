// `npm run comment -- URL "TEXT"`: somebody writes something about what an agent has made, or, with an invitation link,
// about a website.
import { existsSync, readFileSync } from 'node:fs';
import { main, Sorry } from './run.mjs';
import { runningNote } from './setup.mjs';

await main(async () => {
  const [url, ...words] = process.argv.slice(2);
  if (!words.length) throw new Sorry('Say what it is about, and what to write: npm run comment -- URL "TEXT"');
  const written = { text: words.join(' '), author: 'Ana' };
  const invited = url.includes('/collaborate/join?');
  const answer =
    existsSync(runningNote) &&
    (await (invited ? post('remark', { invitation: url, ...written }) : post('comment', { url, ...written })));
  if (!answer) throw new Sorry('Start Tavirn first, with `npm start` in another terminal.');
  if (!answer.ok) throw new Sorry(`The service answered: ${await answer.text()}`);
  const { id, unheard } = await answer.json();
  if (invited) console.log(`Sent as Ana. The agent's answer will appear at ${url}&remark=${id}`);
  else console.log(unheard ? `Nobody hears of it: ${unheard}.` : `Ana has commented on ${url}`);
});

async function post(kind, comment) {
  const { address } = JSON.parse(readFileSync(runningNote, 'utf8'));
  const body = JSON.stringify(comment);
  const headers = { 'content-type': 'application/json' };
  return fetch(`${address}/control/${kind}`, { method: 'POST', headers, body }).catch(() => undefined);
}

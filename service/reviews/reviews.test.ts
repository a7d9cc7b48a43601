import { beforeEach, expect, test } from 'vitest';
import { localService } from '../../test/support/account.js';
import { knownDevice } from '../../test/support/device.js';
import { draftRound, openRound } from '../../test/support/round.js';
import type { LocalService } from '../server.js';

let service: LocalService;
let computer: Awaited<ReturnType<typeof knownDevice>>;

beforeEach(async () => {
  service = await localService();
  computer = await knownDevice(service);
});

const read = async (address: string, options?: RequestInit) => {
  const answer = await fetch(address, { redirect: 'manual', ...options });
  return { status: answer.status, location: answer.headers.get('location'), text: await answer.text() };
};

function form(fields: Record<string, string | Blob>): RequestInit {
  const body = new FormData();
  for (const [name, value] of Object.entries(fields)) body.set(name, value);
  return { method: 'POST', body };
}

test('what a reviewer writes goes to its computer, and the answer stands beside it', async () => {
  const round = await openRound(service, computer, { sites: ['garden.example', 'localhost:3000'] });
  expect((await read(round.invitation)).text).toContain('value="https://garden.example/"');
  const picture = new Blob(['dots'], { type: 'image/png' });
  const written = { author: 'Ana <b>', url: 'http://localhost:3000/', quote: '', text: 'Larger, please', picture };
  const { location } = await read(round.invitation, form(written));
  const page = async () => (await read(service.address + location)).text;
  expect(await page()).toMatch(/Ana &#60;b&#62;[^]*Larger, please[^]*waits for the agent’s computer/);

  const inbox = () => computer.review('device/inbox', { rounds: [round.id] });
  const { items } = await inbox();
  const [{ feedback, revision }] = items;
  expect(items).toMatchObject([
    { round: round.id, author: 'Ana <b>', text: 'Larger, please', image: true, verificationSite: 'localhost:3000' },
  ]);
  expect(await inbox()).toEqual({ items, hasMore: false });
  await computer.review('device/received', { items });
  expect(await inbox()).toEqual({ items: [], hasMore: false });

  const { url, localUrl } = await round.call(`feedback/${feedback}/image`);
  expect(url).toMatch(/^https:\/\/[0-9a-f]{32}\.storage\.tavirn\.example\//);
  expect((await read(localUrl)).text).toBe('dots');

  const report = (sequence: number, payload: object) =>
    round.call(`feedback/${feedback}/report`, { ref: 'r', sequence, payload: { revision, ...payload } });
  await report(2, { status: 'blocked', summary: 'I have asked Ben.' });
  await report(1, { status: 'delivered' });
  expect((await computer.review('device/events', {})).items).toMatchObject([{ outcome: 'sent' }]);
  // It still looks for what comes next.
  expect((await fetch(service.address + location)).headers.get('refresh')).toBeTruthy();
  await report(3, { status: 'completed', summary: 'It is twice as large.' });
  expect(await page()).toContain('It is twice as large.');
  expect(await round.call('feedback?order=newest&limit=20')).toMatchObject({
    items: [{ status: 'completed', reply: { text: 'It is twice as large.' }, deliveredAt: expect.any(Number) }],
  });
  expect((await computer.review('device/events', { status: 'done' })).total).toBe(1);
});

test.each([
  [{ text: ' ' }, 'say what should change'],
  [{ url: 'https://elsewhere.example/' }, 'doesn’t belong to this review'],
  [{ picture: new Blob(['<svg>'], { type: 'image/svg+xml' }) }, 'has to be a PNG'],
  [{ picture: new Blob(['dots'], { type: 'constructor' }) }, 'has to be a PNG'],
  [{ picture: new Blob([new Uint8Array(5_000_000)], { type: 'image/jpeg' }) }, 'has to be a PNG'],
])('a form with %o comes back with all that was typed', async (change, problem) => {
  const { invitation } = await openRound(service, computer, { pathPrefix: '/roses' });
  const fields = { author: 'Ana', url: 'https://garden.example/roses/red', text: 'Larger', quote: 'So "small"' };
  const { status, text } = await read(invitation, form({ ...fields, ...change }));
  expect(status).toBe(400);
  expect(text).toContain(problem);
  expect(text).toContain('So &#34;small&#34;');
});

test('the form as it comes is taken, and is one remark however often it is sent', async () => {
  const { invitation, call } = await openRound(service, computer, { pathPrefix: '/roses' });
  const { text: page } = await read(invitation);
  const given = [...page.matchAll(/name="(\w+)"[^>]* value="(.*?)"/g)].map(([, name, value]) => [name, value]);
  const fields = { ...Object.fromEntries(given), author: 'Ana', text: 'Larger\r\n'.repeat(1142) };
  const send = (change = {}) => read(invitation, form({ ...fields, ...change }));
  expect((await send()).location).toBe((await send()).location);
  await send({ text: 'Smaller' });
  const { items } = await call('feedback');
  expect(items.map(({ capture, description }: any) => [capture.url, description.length])).toEqual([
    ['https://garden.example/roses', 7993],
    ['https://garden.example/roses', 7],
  ]);
});

test('only the conversation that asked for a round opens it, and each has one at a time', async () => {
  const round = await draftRound(service, computer, { requestId: 'same' });
  expect((await draftRound(service, computer, { requestId: 'same' })).id).toBe(round.id);
  for (const change of [{ route: 'other' }, { runtime: 'codex' }, { round: 'other' }, { purpose: 'bind' }, { time: 1 }])
    await expect(round.call('activate', { proof: round.proof(change) })).rejects.toMatchObject({
      status: 409,
      message: 'receiver_not_verified',
    });
  for (let times = 0; times < 2; times++) {
    expect(await round.call('activate', { proof: round.proof() })).toEqual({ state: 'active' });
  }
  await expect(openRound(service, computer)).rejects.toThrow('multiple_active_collaborations');
  await openRound(service, computer, { route: 'other' });
});

test('an old link ends with its round, and what was said by then is still handled', async () => {
  const round = await openRound(service, computer);
  const remark = round.remark(round.invitation, 'Water the roses');
  await round.call('close', {});
  expect((await read(round.invitation)).text).toContain('The review was closed.');
  expect((await computer.review('device/inbox', { rounds: [round.id] })).items).toHaveLength(1);
  await round.call('reopen', { proof: round.proof() });
  expect((await read(round.invitation)).status).toBe(410);
  round.remark(await round.invite(), 'And the tulips');
  const results = await read(`${service.address}/collaborate/${round.id}`);
  expect(results.text).toMatch(/And the tulips[^]*Water the roses/);

  const changed = round.remark(await round.invite(), 'Water them twice', { feedback: remark });
  const [first] = (await computer.review('device/inbox', { rounds: [round.id] })).items;
  expect(first).toMatchObject({ feedback: changed, revision: 2, text: 'Water them twice' });
});

test('long lists come in pages that miss nothing', async () => {
  const round = await openRound(service, computer);
  for (let number = 0; number < 45; number++) round.remark(round.invitation, `Rose ${number}`);
  for (const order of ['', 'order=newest&limit=20']) {
    const seen = new Set<string>();
    for (let cursor = '', pages = 0; pages === 0 || cursor; pages++) {
      const { items, nextCursor } = await round.call(`feedback?${order}${cursor && `&cursor=${cursor}`}`);
      for (const { id } of items) seen.add(id);
      cursor = nextCursor && encodeURIComponent(nextCursor);
    }
    expect(seen.size).toBe(45);
  }
});

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import type { AccountContext } from '../../../contracts/account.js';
import type { ProfileView } from '../../../contracts/profile.js';
import { readSignalEvents } from '../../../repositories/reception/signal-pages.js';
import { createShareIntake } from './signal-share.js';

test('a share is kept once, after a yes, and not while another one is asked about', async () => {
  const inbox = join(temporaryFolder(), 'signals.sqlite');
  const asked: { detail: string; answer: (yes: boolean) => void }[] = [];
  const published: string[] = [];
  const handle = createShareIntake({
    available: () => true,
    captureContext: () => ({ assertCurrent() {} }) as unknown as AccountContext<ProfileView>,
    inboxFile: () => inbox,
    confirm: (detail) => new Promise((answer) => asked.push({ detail, answer })),
    publish: (type) => void published.push(type),
  });
  const share = { requestId: 'one', url: 'https://example.org/', title: '', text: 'x'.repeat(1000) };
  const saved = () => readSignalEvents(inbox, { limit: 9 }, (read) => read(() => []));

  for (const answer of [false, true, true]) {
    const handled = handle(share);
    await handle({ ...share, requestId: 'two' });
    asked.at(-1)!.answer(answer);
    await handled;
  }
  expect(asked).toHaveLength(3);
  expect(asked[0]!.detail).toHaveLength(700);
  expect(asked[0]!.detail).toMatch(/^https:\/\/example.org\/\nx+$/);
  expect(await saved()).toMatchObject({ total: 1 });
  expect(published).toEqual(['events.changed']);
});

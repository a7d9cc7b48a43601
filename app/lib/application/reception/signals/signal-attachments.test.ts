import { join } from 'node:path';
import { expect, test } from 'vitest';
import { githubComment, hex, hugePixel, mark, pixel } from '../../../../../test/support/signals.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { createScreenshotClient } from '../../../clients/reception/signal-screenshot.js';
import type { AccountContext } from '../../../contracts/account.js';
import type { ProfileView } from '../../../contracts/profile.js';
import { captureCollaborationSignals, captureGithubSignals } from '../../../repositories/reception/signal-inbox.js';
import { createSignalAttachments } from './signal-attachments.js';

const storage = `https://${'0'.repeat(32)}.storage.tavirn.example/mark`;
const attachment = (id: number) => `/api/v1/collaboration-signals/${hex(id)}/attachments/${'a'.repeat(48)}`;

test('the picture of a mark comes from here, else from the storage of the service alone', async () => {
  const inbox = join(temporaryFolder(), 'signals.sqlite');
  captureCollaborationSignals(inbox, [mark(1), mark(2)], new Map([[hex(1), pixel]]));
  captureGithubSignals(inbox, [githubComment(3)]);
  let answer: any = {};
  let type = 'image/png; charset=binary';
  let picture = pixel;
  const { matches, read } = createSignalAttachments({
    captureContext: () => ({ assertCurrent() {} }) as unknown as AccountContext<ProfileView>,
    inboxFile: () => inbox,
    request: async () => answer,
    screenshot: createScreenshotClient({
      fetcher: async () =>
        new Response(Buffer.from(picture.split(',')[1]!, 'base64'), { headers: { 'content-type': type } }),
    }),
  });
  expect(matches(`${attachment(1)}?a`)).toBe(false);
  expect(await read(attachment(1))).toEqual({ data: pixel });
  await expect(read(attachment(3))).rejects.toThrow('event_not_found');

  expect(await read(attachment(2))).toEqual({ deleted: false });
  answer = { deleted: true };
  expect(await read(attachment(2))).toEqual({ deleted: true });
  answer = { url: storage };
  expect(await read(attachment(2))).toEqual({ data: pixel });
  picture = hugePixel;
  expect(await read(attachment(2))).toEqual({ deleted: true });
  type = 'image/svg+xml';
  await expect(read(attachment(2))).rejects.toThrow('image_unavailable');
  type = 'image/png';
  for (const url of [storage.replace('https', 'http'), storage.replace('/mark', ':444/'), 'https://example.org/']) {
    answer = { url };
    await expect(read(attachment(2))).rejects.toThrow('image_unavailable');
  }
});

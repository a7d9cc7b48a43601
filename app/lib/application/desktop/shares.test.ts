import { expect, test, vi } from 'vitest';
import { createShares } from './shares.js';

test('the last early share is handled once and nobody waits for its user, later ones at once', async () => {
  const handle = vi.fn<(share: string) => Promise<void>>(() => new Promise(() => {}));
  const log = vi.fn(async () => {});
  const shares = createShares({ parse: (address) => (address.startsWith('share:') ? address : null), handle, log });
  expect(['share:1', 'https://elsewhere.example', 'share:2'].map(shares.opened)).toEqual([true, false, true]);
  expect(handle).not.toHaveBeenCalled();
  expect(shares.begin()).toBeUndefined();
  shares.begin();
  handle.mockRejectedValue(new Error('refused'));
  shares.opened('share:3');
  expect(handle.mock.calls.flat()).toEqual(['share:2', 'share:3']);
  await expect.poll(() => log.mock.calls).toEqual([['share', '共享的内容未能保存', { error: 'refused' }]]);
});

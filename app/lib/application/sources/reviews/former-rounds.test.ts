/*
 * Follows three rounds at a local service while those of an earlier device id are being closed.
 * The first two are stored under the former id, the third under the present one, which must stay
 * active throughout. One closer serves all passes, because it remembers which rounds failed.
 */
import { expect, test } from 'vitest';
import { localService } from '../../../../../test/support/account.js';
import { knownDevice } from '../../../../../test/support/device.js';
import { openRound } from '../../../../../test/support/round.js';
import { target } from '../../../../../test/support/store/reviews.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { activateRound, listRounds, saveRound } from '../../../repositories/sources/reviews/index.js';
import { createFormerRoundClosing } from './former-rounds.js';

test('under another device id nobody is invited any more to what only the earlier one would hear', async () => {
  const service = await localService();
  const computer = await knownDevice(service);
  const statePath = `${temporaryFolder()}/bridge.json.state`;
  const contextOf = (deviceId: string) => ({
    owner: { baseURL: service.address, spaceId: 'space', deviceId },
    statePath,
    assertCurrent() {},
  });
  const [former, present] = [contextOf('former'), contextOf('present')];
  const rounds = await Promise.all(
    ['a', 'b', 'c'].map((route) => openRound(service, computer, { route: route.repeat(64) })),
  );
  const states = () => Promise.all(rounds.map(async ({ call }) => ((await call('')) as { state: string }).state));
  rounds.forEach(({ id }, index) => {
    const context = [former, former, present][index]!;
    saveRound(context, { id, requestId: id, target, url: 'https://garden.example/', prefix: '/', title: 'Garden' });
    activateRound(context, id);
  });

  const send = (path: string, data: unknown) => computer.review(path.replace('/api/collaboration/v1/', ''), data);
  const closeFormerRounds = createFormerRoundClosing();
  const close = (device: string) => closeFormerRounds({ ...present, send, device: async () => device });
  // The service's answer differs from the id in the context, so this pass ends before it sends
  // anything.
  await close('former');
  const path = `/api/collaboration/v1/spaces/${rounds[0]!.id}/close`;
  // Two failures for the first round spread over two passes. The first pass stops there, with the
  // second round untouched. The next one puts the failed round last, closes the second round and
  // then meets the other failure. The third pass closes what is left.
  service.control.fail({ path, fault: { status: 403, body: '{"error":"forbidden"}' }, times: 2 });
  await expect(close('present')).rejects.toThrow('forbidden');
  expect(await states()).toEqual(['active', 'active', 'active']);
  // It holds back no other one.
  await expect(close('present')).rejects.toThrow('forbidden');
  expect(await states()).toEqual(['active', 'closed', 'active']);
  await close('present');
  expect(await states()).toEqual(['closed', 'closed', 'active']);
  expect(listRounds(former)).toMatchObject([{ active: 2 }, { active: 2 }]);
});

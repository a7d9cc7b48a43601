/*
 * Creates a review space on a running local service for a test and returns helpers bound to its
 * id. Drafting only makes the space; opening also activates it with a signed proof and then
 * fetches an invitation link. Calls go through the `review` function of the known device, while
 * remarks go straight to the service's `control` object.
 */
import { randomBytes } from 'node:crypto';
import { signDevice } from '../../app/lib/domain/account/device-proof.js';
import type { LocalService } from '../../service/server.js';
import type { knownDevice } from './device.js';

interface Options {
  requestId?: string;
  startUrl?: string;
  pathPrefix?: string;
  sites?: string[];
  route?: string;
}

/** A review that a conversation on this computer has asked for, and the ways to it. */
export async function draftRound(
  { address, control }: LocalService,
  { review, caps, identity }: Awaited<ReturnType<typeof knownDevice>>,
  { route = 'ab'.repeat(32), requestId = randomBytes(24).toString('hex'), ...options }: Options = {},
) {
  const { originService: service, spaceId: space, deviceCredential: credential } = caps;
  const { device, privateKey } = identity;
  const receiver = { deviceId: device, credentialId: credential, runtime: 'openclaw', sessionId: route };
  // The remaining options are spread over these defaults when the space is created, so a test can
  // replace `startUrl` alone. `route` is taken out beforehand, because it travels as the
  // receiver's session id.
  const asked = { title: 'Garden', startUrl: 'https://garden.example/', pathPrefix: '/', requestId, receiver };
  const { id } = (await review('spaces', { ...asked, ...options })) as { id: string };
  // An empty path addresses the space itself without a trailing slash: for id 7, '' gives spaces/7
  // and 'activate' gives spaces/7/activate.
  const call = (path: string, data?: unknown) => review(`spaces/${id}${path && `/${path}`}`, data);
  const claims = { v: 1, purpose: 'browser-review', service, space, credential, device, round: id, route };
  // The time is read at each call, in whole seconds, and `change` comes last, so a test can sign a
  // proof with any claim replaced.
  const proof = (change: object = {}) =>
    signDevice({ ...claims, runtime: 'openclaw', time: Math.floor(Date.now() / 1000), ...change }, privateKey);
  return {
    id,
    call,
    proof,
    async invite(): Promise<string> {
      const { token } = await call('invitations', {});
      return `${address}/collaborate/join?invite=${token}`;
    },
    remark: (invitation: string, text: string, more: object = {}) =>
      control.remark({ invitation, text, author: 'Ana', ...more }).id,
  };
}

export async function openRound(...given: Parameters<typeof draftRound>) {
  const round = await draftRound(...given);
  await round.call('activate', { proof: round.proof() });
  return { ...round, invitation: await round.invite() };
}

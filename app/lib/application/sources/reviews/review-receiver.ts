import type { JsonWebKey } from 'node:crypto';
import type { Capabilities, ServiceCall } from '../../../contracts/account.js';
import { Failure } from '../../../contracts/failure.js';
import { signDevice } from '../../../domain/account/device-proof.js';
import { hash } from '../../../domain/facts.js';
import type { ReviewTarget } from '../../../repositories/sources/reviews/index.js';
import type { ReviewOperationContext } from './review-context.js';

export interface ReceiverNeeds {
  device(caps: Capabilities, send: ServiceCall): Promise<{ device: string; privateKey: JsonWebKey }>;
  /** Why feedback for this conversation couldn't arrive now, or nothing. */
  receptionError(target: ReviewTarget): string;
  /** Fails unless the conversation can take feedback. `calling`: it is asking for the review itself. */
  preflight(target: ReviewTarget, calling: boolean): Promise<unknown>;
}

export type ReviewReceiver = ReturnType<typeof createReviewReceiver>;

export const runtimeOf = ({ work_context }: ReviewTarget): string => work_context?.runtime ?? 'openclaw';

/** Rounds from before routes were kept have this one. */
export const routeOf = (target: ReviewTarget): string =>
  target.reviewRoute ?? hash([runtimeOf(target), target.agent, target.session]);

/** This device as the one that takes a round's feedback to its conversation. */
export function createReviewReceiver({ device, receptionError, preflight }: ReceiverNeeds) {
  function assertReception(target: ReviewTarget): void {
    const error = receptionError(target);
    if (error) throw new Failure(error);
  }

  return {
    assertReception,

    async assertReady(context: ReviewOperationContext, target: ReviewTarget, calling = false): Promise<void> {
      context.assertCurrent();
      await preflight(target, calling);
      context.assertCurrent();
      assertReception(target);
    },

    /** What the service has to know of the receiver, and its proof that feedback of a round may go there. */
    async identify(context: ReviewOperationContext, target: ReviewTarget) {
      const { owner, send } = context;
      const caps = (await send('/api/v1/capabilities')) as Capabilities;
      if (caps.browserReviewVersion !== 1) throw new Failure('review_service_unavailable');
      const identity = await device(caps, send);
      context.assertCurrent();
      if (identity.device !== owner.deviceId) throw new Failure('selected_service_or_space_changed');

      const [runtime, route] = [runtimeOf(target), routeOf(target)];
      const credential = caps.deviceCredential;
      return {
        address: { deviceId: identity.device, credentialId: credential, runtime, sessionId: route },
        prove: (round: string) =>
          signDevice(
            {
              v: 1,
              purpose: 'browser-review',
              service: caps.originService,
              space: owner.spaceId,
              credential,
              device: identity.device,
              round,
              route,
              runtime,
              time: Math.floor(Date.now() / 1000),
            },
            identity.privateKey,
          ),
      };
    },
  };
}

/** The service has taken this device as the round's receiver. */
export function assertVerified(answer: { state?: unknown; test?: unknown }): void {
  if (answer.test || answer.state !== 'active') throw new Failure('receiver_not_verified');
}

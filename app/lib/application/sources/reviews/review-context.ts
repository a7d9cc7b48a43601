import type { ProfileView } from '../../../contracts/profile.js';
import { Failure } from '../../../contracts/failure.js';
import { isHex } from '../../../domain/ids.js';
import type { ReviewContext } from '../../../repositories/sources/reviews/index.js';

/** One operation on website reviews: its account, as long as that stays the same, and what it may ask of the service. */
export interface ReviewOperationContext extends ReviewContext {
  readonly owner: Pick<ProfileView, 'baseURL' | 'spaceId' | 'accountId' | 'deviceId'>;
  readonly scope: string;
  readonly epoch: number;
  readonly revision: number;
  send(endpoint: string, data?: unknown): Promise<any>;
}

export const spaces = '/api/collaboration/v1/spaces';
export const pathOf = (round: string) => `${spaces}/${round}`;

export const resultsURL = ({ owner }: ReviewContext, round: string) => `${owner.baseURL}/collaborate/${round}`;

/** A fresh link for whoever is to leave feedback. */
export async function inviteTo(context: ReviewOperationContext, round: string): Promise<string> {
  const { token } = await context.send(`${pathOf(round)}/invitations`, {});
  if (!isHex(token, 48)) throw new Failure('invalid_service_response');
  return `${context.owner.baseURL}/collaborate/join?invite=${token}`;
}

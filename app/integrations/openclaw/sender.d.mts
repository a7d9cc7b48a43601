/** The person who asked an agent for an artifact. */
export interface OriginalSender {
  version: 1;
  channel: string;
  account_id?: string;
  sender_id: string;
}

/**
 * Gives null unless version is 1 and each identity present has 1 to 256 characters, with no outer
 * whitespace and no control or format characters.
 */
export function normalizeOriginalSender(value: unknown): OriginalSender | null;

export function originalSenderFromRuntime(context: {
  messageChannel?: unknown;
  agentAccountId?: unknown;
  requesterSenderId?: unknown;
}): OriginalSender | null;

export function senderForOrigin(
  previous: { original_sender?: unknown } | null | undefined,
  current: unknown,
  sameIdentity: boolean,
): OriginalSender | null;

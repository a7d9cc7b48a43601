// Who spoke to the agent, as the agent's host says it. The desktop uses this module too.

const isIdentity = (value) =>
  typeof value === 'string' &&
  value.length >= 1 &&
  value.length <= 256 &&
  value === value.trim() &&
  !/[\p{Cc}\p{Cf}]/u.test(value);

/** A fresh record with nothing but the sender, or null: there is no half-known sender. */
export function normalizeOriginalSender(value) {
  const { version, channel, account_id, sender_id } = value ?? {};
  if (version !== 1 || !isIdentity(channel) || !isIdentity(sender_id)) return null;
  if (account_id === undefined) return { version, channel, sender_id };
  return isIdentity(account_id) ? { version, channel, account_id, sender_id } : null;
}

export function originalSenderFromRuntime(context) {
  return normalizeOriginalSender({
    version: 1,
    channel: context?.messageChannel,
    account_id: context?.agentAccountId,
    sender_id: context?.requesterSenderId,
  });
}

/** A conversation that binds its artifact again keeps the first sender, even an unknown one. */
export function senderForOrigin(previous, current, sameIdentity) {
  return normalizeOriginalSender(sameIdentity ? previous?.original_sender : current);
}

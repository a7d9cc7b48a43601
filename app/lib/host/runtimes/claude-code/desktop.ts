import { Failure } from '../../../contracts/failure.js';
import { markedMessage } from '../protocol/executions.js';
import type { Delivery, Road } from '../driver/road.js';
import { drop } from './inbox.js';
import { activity, findOpened, followOpened } from './running.js';

/** Conversations in Claude Desktop take messages as long as their window is there, and show them in it. */
export const claudeDesktop: Road = {
  async check(manifest, conversation) {
    const opened = await findOpened(manifest, conversation);
    if (!opened) throw new Failure('original_session_unavailable');
    if (opened.state !== 'free') throw new Failure('runtime_busy');
  },

  async start(delivery) {
    if (!(await handOver(delivery))) throw new Failure('original_session_unavailable');
  },

  follow: followOpened,
  activity,
};

/** Gives the message to the process that has the conversation open, a terminal's too. False when there is none. */
export async function handOver({ manifest, conversation, reference, message }: Delivery): Promise<boolean> {
  const opened = await findOpened(manifest, conversation);
  if (!opened) return false;
  return drop(opened.inbox, conversation.context.conversationRef, markedMessage(reference, message));
}

import { createConnection } from 'node:net';
import { createInterface } from 'node:readline';
import { markedMessage } from '../../../../integrations/local-runtime-origin/executions.js';
import { Failure } from '../../../contracts/failure.js';
import type { SessionRecord } from '../../../contracts/runtimes/installation.js';
import type { Delivery, Road } from './driver.js';

const connectLimit = 1000;
const answerLimit = 10_000;

/** Claude Desktop takes messages for its conversations through a socket, and shows them in their window. */
export const claudeDesktop: Road = {
  async check(_manifest, conversation) {
    (await open(conversation)).destroy();
  },

  async start({ conversation, reference, message }: Delivery) {
    const inbox = await open(conversation);
    const text = markedMessage(reference, message);
    const answered = new Promise<void>((done) => {
      inbox.setTimeout(answerLimit, done).on('error', done).on('close', done);
      createInterface({ input: inbox }).on('line', done);
    });
    // Whatever it answers: from here on it may have the message, and only its hooks tell.
    inbox.write(`${JSON.stringify({ id: reference, session: conversation.context.conversationRef, text })}\n`);
    await answered;
    inbox.destroy();
  },
};

function open({ inbox = '' }: SessionRecord) {
  return new Promise<ReturnType<typeof createConnection>>((resolve, reject) => {
    const socket = createConnection(inbox);
    const fail = (cause?: unknown) => {
      socket.destroy();
      reject(new Failure('original_session_unavailable', { cause }));
    };
    socket.setTimeout(connectLimit, fail).on('error', fail);
    socket.on('connect', () => {
      socket.off('error', fail).off('timeout', fail);
      resolve(socket);
    });
  });
}

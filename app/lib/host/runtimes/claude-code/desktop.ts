import { createConnection } from 'node:net';
import { Failure } from '../../../contracts/failure.js';
import type { SessionRecord } from '../../../contracts/runtimes/installation.js';
import type { Delivery, Road } from '../driver/road.js';
import { markedMessage } from '../protocol/executions.js';

const connectLimit = 1000;
const answerLimit = 10_000;
const longestAnswer = 65_536;

/** Claude Desktop takes messages for its conversations through a socket, and shows them in their window. */
export const claudeDesktop: Road = {
  async check(_manifest, conversation) {
    (await open(conversation)).destroy();
  },

  async start({ conversation, reference, message }: Delivery) {
    const inbox = await open(conversation);
    const text = markedMessage(reference, message);
    let late: NodeJS.Timeout | undefined;
    const answered = new Promise<void>((done) => {
      late = setTimeout(done, answerLimit);
      inbox.on('error', done).on('close', done);
      let length = 0;
      inbox.on('data', (part: Buffer) => {
        length += part.length;
        if (part.includes('\n') || length > longestAnswer) done();
      });
    });
    // Whatever it answers: from here on it may have the message, and only its hooks tell.
    inbox.write(`${JSON.stringify({ id: reference, session: conversation.context.conversationRef, text })}\n`);
    await answered;
    clearTimeout(late);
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
      socket.setTimeout(0).off('error', fail).off('timeout', fail);
      resolve(socket);
    });
  });
}

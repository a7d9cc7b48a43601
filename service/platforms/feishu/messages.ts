/*
 * Answers two calls of the open platform: finding people by email or mobile, and sending them a
 * message. Both check the app's scope before they look at the input, and refuse by throwing a
 * Refusal, which createOpenAPI turns into an answer. Sent messages are kept in the store's data.
 */
import type { ServiceData } from '../../store.js';
import { needScope, Refusal, type OpenRoutes } from './open-api.js';
import { personBy } from './people.js';

/** What an app has written to somebody. */
export interface PlatformMessage {
  app: string;
  /** Whom it went to. */
  to: string;
  /** A message with the same one isn't sent again. */
  uuid: string;
  title: string;
  lines: string[];
  /** Unix milliseconds. */
  time: number;
}

/** What an app must be allowed to do before it can send reminders. */
export const findPeople = 'contact:user.id:readonly';
export const sendMessages = 'im:message:send_as_bot';

/**
 * Counted over all apps together, not for each one.
 */
const mostMessages = 200;

function refuseField(field: string): never {
  throw new Refusal(230001, 400, `Invalid parameter, ext=invalid ${field}`);
}

export function messageRoutes(data: ServiceData): OpenRoutes {
  return {
    'POST /contact/v3/users/batch_get_id'({ app, data: { emails = [], mobiles = [] } }) {
      needScope(app, findPeople);
      // An unknown address stays in the list, just without an id, so the caller can tell which one
      // found nobody.
      const byEmail = (emails as string[]).map((email) => ({ email, user_id: personBy({ email })?.id }));
      const byMobile = (mobiles as string[]).map((mobile) => ({ mobile, user_id: personBy({ mobile })?.id }));
      return { data: { user_list: [...byEmail, ...byMobile] } };
    },

    'POST /im/v1/messages'({ app, data: { receive_id, msg_type, content, uuid } }) {
      needScope(app, sendMessages);
      if (typeof receive_id !== 'string' || !/^(ou_|oc_|.+@)/.test(receive_id)) refuseField('receive_id');
      if (msg_type !== 'post') refuseField('msg_type');
      const messages = (data.messages ??= []);
      // A repeat from the same app is answered like a success but not stored. Another app may use
      // the same uuid.
      if (messages.some((message) => message.app === app.id && message.uuid === uuid)) return {};
      // The content is JSON text inside the JSON body, so it is parsed a second time.
      const { title, content: lines } = JSON.parse(content as string).zh_cn;
      messages.push({
        ...{ app: app.id, to: receive_id, uuid, title, time: Date.now() },
        lines: (lines as { text: string }[][]).map((line) => line.map(({ text }) => text).join('')),
      });
      // Drops the oldest: with 201 messages it removes one. Below the limit the count is negative,
      // and splice removes nothing.
      messages.splice(0, messages.length - mostMessages);
      return {};
    },
  };
}

import JavaScriptCore from 'gi://JavaScriptCore?version=4.1';

/**
 * What the page and the application say to each other. An empty text of the page asks for the next pushes; everything
 * else is a request that Node answers.
 */
export function createPageBridge({ content, world, tell }) {
  let pushes = [];
  let listening = null;
  let asked = 0;
  const waiting = new Map();

  content.connect('script-message-with-reply-received::bridge', (_, message, reply) => {
    const context = message.get_context();
    const answer = (text) => reply.return_value(JavaScriptCore.Value.new_string(context, text));
    const text = message.to_string();
    if (text === '') {
      listening = answer;
      deliver();
    } else {
      waiting.set(++asked, answer);
      tell('asked', { number: asked, text });
    }
    return true;
  });

  function deliver() {
    if (!listening || !pushes.length) return;
    const texts = JSON.stringify(pushes);
    const answer = listening;
    pushes = [];
    listening = null;
    answer(texts);
  }

  content.register_script_message_handler_with_reply('bridge', world);
  return {
    /** Another page begins. */
    forget() {
      pushes = [];
      listening = null;
      waiting.clear();
    },
    push(text) {
      pushes.push(text);
      deliver();
    },
    answer({ number, text }) {
      waiting.get(number)?.(text);
      waiting.delete(number);
    },
  };
}

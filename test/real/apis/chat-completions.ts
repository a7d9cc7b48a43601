/*
 * Translates between the scripted model and the streamed form of chat completions. read turns the
 * messages of a request into what the user said and which tool results followed; write turns the
 * next answer into chunks, either a tool call or the final text. called picks the name under which
 * a tool can be reached.
 */
import type { ModelAPI } from '../model.js';

interface Message {
  role: string;
  content?: string | { text?: string }[];
}

/**
 * Parts without text, such as pictures, count as empty strings, and a message without content
 * gives an empty string.
 */
const textOf = ({ content }: Message) =>
  typeof content === 'string' ? content : (content ?? []).map(({ text = '' }) => text).join('\n');

/** What OpenClaw says to its model on its own. */
const isOwn = (message: string) => /INTERNAL_CONTEXT/.test(message.slice(0, 200));

/**
 * Shared by all requests, so ids don't repeat: c1 with callc1, then c2 with callc2.
 */
let count = 0;

export const chatCompletions: ModelAPI = {
  path: /\/chat\/completions$/,

  read({ messages }) {
    const heard: string[] = [];
    let results: string[] = [];
    for (const message of messages as Message[]) {
      const text = textOf(message);
      if (message.role === 'tool') results.push(text);
      if (message.role !== 'user' || isOwn(text)) continue;
      heard.push(text);
      // Only results since the last user message count: user A, tool r1, user B, tool r2 gives
      // heard [A, B] and results [r2]. OpenClaw's own messages are skipped above and clear
      // nothing.
      results = [];
    }
    return { heard, results, sight: JSON.stringify(messages) };
  },

  write(answer, { model, tools = [] }) {
    const id = `c${++count}`;
    // An answer with steps ends the turn as text; one without them is a tool call, and
    // finish_reason has to say the same.
    const isEnd = 'steps' in answer;
    const delta = isEnd
      ? { content: JSON.stringify(answer.steps) }
      : { tool_calls: [{ index: 0, id: `call${id}`, ...called(answer, tools) }] };
    const chunk = (choice: object) => ({
      data: { id, object: 'chat.completion.chunk', created: 1, model, choices: [{ index: 0, ...choice }] },
    });
    return [
      chunk({ delta: { role: 'assistant', ...delta }, finish_reason: null }),
      chunk({ delta: {}, finish_reason: isEnd ? 'stop' : 'tool_calls' }),
      { data: '[DONE]' },
    ];
  },
};

/** Behind OpenClaw's search for tools one stands for all that it doesn't name. */
function called({ tool, input }: { tool: string; input: object }, tools: { function: { name: string } }[]) {
  const names = tools.map((each) => each.function.name);
  // If only tool_call is offered, a call of reply becomes tool_call with { id: 'reply', args:
  // input }. A tool that is listed itself, or a list without tool_call, keeps the plain name.
  const given =
    names.includes(tool) || !names.includes('tool_call') ? [tool, input] : ['tool_call', { id: tool, args: input }];
  return { type: 'function', function: { name: given[0], arguments: JSON.stringify(given[1]) } };
}

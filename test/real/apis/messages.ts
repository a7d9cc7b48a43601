import type { ModelAPI } from '../model.js';

interface Block {
  type: string;
  text?: string;
  content?: string | Block[];
}

interface Message {
  role: 'user' | 'assistant';
  content: string | Block[];
}

const blocksOf = (content: string | Block[] = []): Block[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content;
const textOf = (content?: string | Block[]) =>
  blocksOf(content)
    .map(({ text = '' }) => text)
    .join('\n');

/** Without what Claude Code adds on its own. */
const spoken = (block: Block) =>
  (block.text ?? '').replace(/<(system-reminder|local-command-\w+|command-\w+)>.*?<\/\1>/gs, '').trim();

export const messages: ModelAPI = {
  path: /\/messages$/,

  read({ system, messages, tools }) {
    // Without tools it wants a title, or a suggestion for the user.
    if (!tools?.length) return undefined;
    const heard: string[] = [];
    let results: string[] = [];
    for (const { role, content } of messages as Message[]) {
      if (role !== 'user') continue;
      for (const block of blocksOf(content)) {
        if (block.type === 'tool_result') results.push(textOf(block.content));
        else if (spoken(block)) {
          heard.push(spoken(block));
          results = [];
        }
      }
    }
    return { heard, results, sight: JSON.stringify([system, messages]) };
  },

  write(answer, { model }) {
    const id = Math.random().toString(36).slice(2);
    const usage = { input_tokens: 10, output_tokens: 10 };
    const isEnd = 'steps' in answer;
    const name = isEnd ? '' : answer.tool.startsWith('tavirn_') ? `mcp__tavirn__${answer.tool}` : answer.tool;
    const block = isEnd ? { type: 'text', text: '' } : { type: 'tool_use', id: `toolu_${id}`, name, input: {} };
    const delta = isEnd
      ? { type: 'text_delta', text: JSON.stringify(answer.steps) }
      : { type: 'input_json_delta', partial_json: JSON.stringify(answer.input) };
    const message = { id: `msg_${id}`, type: 'message', role: 'assistant', model, content: [], usage };
    return [
      { type: 'message_start', message },
      { type: 'content_block_start', index: 0, content_block: block },
      { type: 'content_block_delta', index: 0, delta },
      { type: 'content_block_stop', index: 0 },
      { type: 'message_delta', delta: { stop_reason: isEnd ? 'end_turn' : 'tool_use' }, usage },
      { type: 'message_stop' },
    ].map((data) => ({ event: data.type, data }));
  },
};

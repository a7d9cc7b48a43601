import type { ModelAPI } from '../model.js';

interface Item {
  role?: string;
  content?: Part[];
  output?: string | Part[];
}

interface Part {
  text?: string;
}

const textOf = (content: string | Part[] = []) =>
  typeof content === 'string' ? content : content.map(({ text = '' }) => text).join('\n');

/** Codex puts its surroundings into the user's mouth. */
const isOwn = (message: string) => /^(<|# AGENTS)/.test(message);

let count = 0;

export const responses: ModelAPI = {
  path: /\/responses$/,

  read({ input }, headers) {
    const about = JSON.parse(String(headers['x-codex-turn-metadata'] ?? '{}'));
    const isWork = (about.request_kind ?? 'turn') === 'turn' && !/title|system|predict/.test(about.thread_source ?? '');
    if (!isWork) return undefined;
    const heard: string[] = [];
    let results: string[] = [];
    for (const { role, content, output } of input as Item[]) {
      if (output !== undefined) results.push(textOf(output));
      const message = role === 'user' ? textOf(content) : '';
      if (!message || isOwn(message)) continue;
      heard.push(message);
      results = [];
    }
    return { heard, results, sight: JSON.stringify(input) };
  },

  write(answer, { tools }) {
    const id = `r${++count}`;
    const item =
      'steps' in answer
        ? said(JSON.stringify(answer.steps))
        : { call_id: `call_${id}`, ...called(answer.tool, answer.input, !tools) };
    return [
      { type: 'response.created', response: { id } },
      { type: 'response.output_item.done', item },
      { type: 'response.completed', response: { id } },
    ].map((data) => ({ event: data.type, data }));
  },
};

const said = (text: string) => ({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] });

/** Where Codex names no tools, its model calls them from a program. */
function called(name: string, input: object, inProgram: boolean) {
  if (!inProgram) return { type: 'function_call', namespace: 'mcp__tavirn', name, arguments: JSON.stringify(input) };
  const call = `text((await tools.mcp__tavirn__${name}(${JSON.stringify(input)})).content[0].text)`;
  return { type: 'custom_tool_call', name: 'exec', input: `// @exec: {"yield_time_ms": 600000}\n${call}` };
}

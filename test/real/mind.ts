import {
  followScript,
  obligingAgent,
  postThrough,
  type Scenario,
  type TakenStep,
} from '../../service/agents/script.js';

/** What a model is asked, whichever API its agent speaks. */
export interface Question {
  /** Everything that was said to the agent in this conversation, oldest first. It is at work on the last. */
  heard: string[];
  /** What its tools have answered since. */
  results: string[];
  /** All that the model can see, files that the agent has added included. */
  sight: string;
}

/** A tool to use, or in the end what it has done. */
export type Answer = { tool: string; input: object } | { steps: TakenStep[] };

/** A tool that the user asks for by name: `Call Bash {"command":"true"}`. */
const direct = /\bCall (\w+) (\{.*\})$/m;

/**
 * The mind of the obliging agent. A model is shown the whole conversation each time, so this one remembers nothing: it
 * goes through its script from the beginning, up to the first step that has no result yet.
 */
export function createMind(service: string) {
  const posted = new Map<string, Promise<unknown>>();

  return ({ heard, results }: Question): Promise<Answer> =>
    new Promise((answer) => {
      const message = heard.at(-1) ?? '';
      const [, tool, input] = direct.exec(message) ?? [];
      const asked: Scenario[] = tool ? [{ when: message, steps: [{ tool, input: JSON.parse(input!) }] }] : [];
      let taken = 0;
      void followScript([...asked, ...obligingAgent], message, {
        callTool(name, given) {
          const result = results[taken++];
          if (result !== undefined) return Promise.resolve(result).then(valueOf);
          answer({ tool: name, input: given });
          return new Promise(() => {});
        },
        post(reply) {
          const once = posted.get(message) ?? postThrough(service, reply);
          posted.set(message, once);
          return once;
        },
      }).then((steps) => answer({ steps }));
    });
}

/** Agents wrap what a tool answers in words, or in an object, of their own. */
function valueOf(result: string): unknown {
  const [json = ''] = /\{.*\}/s.exec(result) ?? [];
  try {
    const value = JSON.parse(json);
    return value.result?.details ?? value;
  } catch {
    throw new Error(result);
  }
}

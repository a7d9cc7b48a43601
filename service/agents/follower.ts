import { linesOf } from '../../app/lib/host/lines.js';
import { followScript, postThrough, type Scenario } from './script.js';

/**
 * Follows a script for an agent that can't import it: one JSON line with the task, then each call of a tool as a line,
 * answered by one, and at the end the steps.
 */
// Its agent has ended.
process.stdout.on('error', () => process.exit());
const lines = linesOf(process.stdin)[Symbol.asyncIterator]();
const hear = async () => JSON.parse((await lines.next()).value as string);
const say = (value: object) => process.stdout.write(`${JSON.stringify(value)}\n`);

const { script, message, service } = (await hear()) as { script: Scenario[]; message: string; service: string };
const steps = await followScript(script, message, {
  async callTool(tool, args) {
    say({ tool, input: args });
    const { answer, error } = (await hear()) as { answer?: unknown; error?: string };
    if (error) throw new Error(error);
    return answer;
  },
  post: (reply) => postThrough(service, reply),
});
say({ steps });
process.stdin.destroy();

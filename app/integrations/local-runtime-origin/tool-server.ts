import { codeOf, Failure } from '../../lib/contracts/failure.js';
import type { Tool } from '../../lib/contracts/runtimes/installation.js';
import { parseJSON } from '../../lib/domain/json.js';
import { linesOf } from '../../lib/host/lines.js';
import { agentProcesses } from '../../lib/host/runtimes/protocol/processes.js';
import { callTool, readConfig, toolArguments } from './binding.js';
import { version } from './package.json';
import { takeTicket } from './tickets.js';
import { tools, toolSources } from './words.js';

interface Message {
  id?: string | number;
  method?: string;
  params?: Record<string, any>;
}

const protocol = '2025-06-18';

/** Speaks JSON-RPC in lines over standard input and output, until its agent closes them. */
export function serveTools(configFile: string): void {
  // Later the agent may have ended, and we would belong to somebody else.
  const agents = agentProcesses(configFile);

  const methods: Record<string, (params: Record<string, any>) => unknown> = {
    initialize: ({ protocolVersion }) => ({
      protocolVersion: typeof protocolVersion === 'string' ? protocolVersion : protocol,
      capabilities: { tools: {} },
      serverInfo: { name: 'tavirn', version },
    }),
    ping: () => ({}),
    'tools/list': () => ({ tools }),
    async 'tools/call'({ name, arguments: input }) {
      try {
        const tool = toolSources.find((source) => source.name === name)?.tool;
        if (!tool) throw new Failure('runtime_invocation_invalid');
        return toolResult(JSON.stringify(await call(tool, input)));
      } catch (error) {
        // The agent is to see it, so it isn't a failure of the protocol.
        return { ...toolResult(codeFor(error)), isError: true };
      }
    },
  };

  async function call(tool: Tool, input: unknown): Promise<unknown> {
    const args = toolArguments(tool, input);
    // An installation may move to another account while an agent runs.
    const config = await readConfig(configFile);
    return callTool(config, { context: await takeTicket(config, tool, args, agents), tool, args });
  }

  async function answer({ id, method = '', params }: Message): Promise<object> {
    if (!Object.hasOwn(methods, method)) return { id, error: { code: -32601, message: 'Method not found' } };
    return { id, result: await methods[method]!(params ?? {}) };
  }

  const input = linesOf(process.stdin);
  // Its agent has gone, and a call may take a while yet.
  input.on('end', () => process.exit());
  input.on('data', (line: string) => {
    const message = parseJSON(line) as Message | null | undefined;
    // Notifications want no answer.
    if (message?.id === undefined || message.method === undefined) return;
    void answer(message).then((body) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...body })}\n`));
  });
}

const toolResult = (text: string) => ({ content: [{ type: 'text', text }] });

/** The texts of the system's own errors name files. Ours are known by name: each built file has a class of its own. */
const codeFor = (error: unknown) =>
  error instanceof Error && error.name === 'Failure' ? codeOf(error) : 'tavirn_desktop_unavailable';

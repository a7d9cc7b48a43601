/*
 * Starts a tool server as a child process and speaks JSON-RPC with it, one message a line. Answers
 * find their call by id, so calls may overlap. The handshake and the list of tools come first;
 * only then does the caller get something to call tools with.
 */
import { spawn } from 'node:child_process';
import { linesOf } from '../../app/lib/host/lines.js';
import { end } from './processes.js';

export interface ToolServerSettings {
  command: string;
  args?: string[];
  env?: Record<string, string>;
}

/** One tool server as an agent runs it: JSON-RPC in lines. */
export async function startToolServer({ command, args = [], env }: ToolServerSettings, environment: NodeJS.ProcessEnv) {
  const child = spawn(command, args, { env: { ...environment, ...env }, stdio: ['pipe', 'pipe', 'inherit'] });
  const waiting = new Map<number, (answer: any) => void>();
  let calls = 0;
  child.on('error', failAll).on('exit', failAll);
  // Writing to a server that has gone raises an error here, which without a listener would end our
  // own process.
  child.stdin.on('error', () => {});
  linesOf(child.stdout).on('data', (line: string) => {
    const answer = JSON.parse(line) as { id: number };
    // Messages without a known id, such as notifications, find nobody waiting and are passed over.
    waiting.get(answer.id)?.(answer);
    waiting.delete(answer.id);
  });

  function failAll() {
    for (const done of waiting.values()) done({ error: { message: 'the tool server has ended' } });
    waiting.clear();
  }

  async function call(method: string, params: object = {}): Promise<any> {
    const id = ++calls;
    const { result, error } = await new Promise<any>((done) => {
      waiting.set(id, done);
      child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
    });
    if (error) throw new Error(error.message);
    return result;
  }

  await call('initialize', { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'agent' } });
  // A notification has no id and gets no answer, so it can't go through `call`, which would wait
  // for one.
  child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', method: 'notifications/initialized' })}\n`);
  const { tools } = await call('tools/list');

  return {
    tools: (tools as { name: string }[]).map(({ name }) => name),
    async callTool(name: string, input: object): Promise<unknown> {
      const { content, isError } = await call('tools/call', { name, arguments: input });
      const [{ text }] = content as [{ text: string }];
      // The tool's own failure, unlike a protocol error, arrives as a result. Its text need not be
      // JSON, so this comes before parsing.
      if (isError) throw new Error(text);
      return JSON.parse(text);
    },
    stop: () => end(child, () => child.stdin.end()),
  };
}

import { chmod, lstat, mkdir, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { Failure } from '../../contracts/failure.js';
import { unlessMissing } from '../files.js';
import { longestSocketPath } from '../own-socket.js';
import { hurry } from '../pace.js';

const bodyLimit = 16_384;
const requestLimit = 45_000;

interface PluginSocket {
  directory: string;
  file: string;
  endpoints: readonly string[];
  dispatch(endpoint: string, input: unknown): Promise<unknown>;
  /** The text of a failure that may leave for a plugin. */
  safeError(error: unknown): string;
}

/** The private endpoint through which the agents' plugins reach the desktop. Only the user's own processes can open it. */
export async function listenPluginSocket({ directory, file, endpoints, dispatch, safeError }: PluginSocket) {
  assertSocketPath(file);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  await chmod(directory, 0o700);
  await removeStaleSocket(file);

  const server = createServer({ requestTimeout: requestLimit }, (request, response) => {
    if (request.method !== 'POST' || !endpoints.includes(request.url ?? '')) {
      response.writeHead(404).end();
      return;
    }
    response.on('close', hurry());
    void readBody(request)
      .then((body) => dispatch(request.url!, JSON.parse(body)))
      .then(
        (answer) => [200, answer] as const,
        (error: unknown) => [400, { error: safeError(error) }] as const,
      )
      .then(([status, answer]) => {
        if (!request.complete) response.shouldKeepAlive = false;
        response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(answer ?? null));
      })
      .catch(() => response.destroy());
  });

  try {
    await new Promise<void>((listening, failed) => {
      server.once('error', failed);
      server.listen(file, () => {
        server.off('error', failed);
        listening();
      });
    });
    await chmod(file, 0o600);
  } catch (error) {
    server.close();
    throw error;
  }
  // What fails later concerns one connection.
  server.on('error', () => {});
  return server;
}

export function assertSocketPath(file: string) {
  if (Buffer.byteLength(file) > longestSocketPath) throw new Failure('agent_socket_path_too_long');
}

export type PluginServer = Server;

async function removeStaleSocket(file: string) {
  const entry = await unlessMissing(lstat(file));
  if (!entry) return;
  if (!entry.isSocket()) throw new Failure('agent_socket_path_conflict');
  await rm(file);
}

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  // The refusal still has to reach the plugin, so leaving early must not close the connection.
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > bodyLimit) throw new Failure('binding_request_too_large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}

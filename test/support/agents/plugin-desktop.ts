import type { Manifest } from '../../../app/lib/contracts/profile.js';
import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { consumeProof } from '../../../app/lib/host/runtimes/protocol/proofs.js';
import { connectionKinds } from '../../../app/lib/domain/runtimes/agent-connections.js';

/** A call as the desktop hears it, with the conversation that its proof names. */
interface HeardCall {
  path: string;
  action?: string;
  url?: string;
  conversation?: string;
}

/** The desktop's end of the plugin of an installation, until the end of the test. */
export async function listenAsDesktop(socket: string, installation: () => Manifest | undefined) {
  const heard: HeardCall[] = [];
  let gate: Promise<unknown> = Promise.resolve();
  let rules = { text: 'Be kind.', fingerprint: '1' };

  async function answer(path: string, body: any): Promise<object> {
    if (path === '/runtime/policy') return rules;
    const manifest = installation()!;
    const tool = path === '/runtime/origin' ? 'origin' : 'reply';
    const context = await consumeProof(manifest, tool, body, connectionKinds(manifest.runtime));
    heard.push({ path, action: body.action, url: body.url, conversation: context.conversationRef });
    await gate;
    const status = body.action === 'check_connection' ? 'connection_verified' : 'verified';
    return { status, conversation: context.conversationRef };
  }

  const server = createServer((request, response) => {
    void text(request)
      .then((body) => answer(request.url!, JSON.parse(body)))
      .then(
        (result) => response.end(JSON.stringify(result)),
        (error: Error) => response.writeHead(400).end(JSON.stringify({ error: error.message })),
      );
  });
  await new Promise<void>((done) => server.listen(socket, done));
  onTestFinished(() => {
    // Those that were never answered.
    server.closeAllConnections();
    server.close();
  });

  return {
    heard,
    setRules: (next: typeof rules) => (rules = next),
    /** From now on no call of a tool is answered. */
    fallSilent: () => void (gate = new Promise(() => {})),
  };
}

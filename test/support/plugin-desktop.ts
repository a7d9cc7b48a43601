/*
 * Listens on a socket in a temporary folder and answers the plugin's requests as the desktop
 * would. A request for the policy gets the current rules; other paths count as calls of a tool,
 * whose proof is checked against the manifest given to `serve`. The test can change the rules or
 * hold back answers while the server runs.
 */
import { createServer } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { consumeProof } from '../../app/integrations/local-runtime-origin/binding.js';
import { connectionKinds } from '../../app/lib/domain/runtimes/agent-connections.js';
import type { Manifest } from '../../app/lib/host/runtimes/installation.js';
import { temporaryFolder } from './temporary.js';

/** The desktop's end of the plugin inside a runtime. It answers calls with the conversation that their proof names. */
export async function pluginDesktop() {
  const socket = join(temporaryFolder(), 'agent.sock');
  let manifest: Manifest | undefined;
  // Undefined at first, and awaiting that lets an answer through at once.
  let silence: Promise<unknown> | undefined;
  let rules = { text: 'Be kind.', fingerprint: '1' };

  async function answer(path: string, body: Record<string, unknown>) {
    if (path === '/runtime/policy') return rules;
    const tool = path === '/runtime/origin' ? 'origin' : 'reply';
    // The proof is consumed before the silence, so a bad one is still refused with 400 when good
    // calls hang. A call before `serve` fails the same way, as there is no manifest yet.
    const { conversationRef } = await consumeProof(manifest!, tool, body, connectionKinds(manifest!.runtime));
    await silence;
    return { status: 'verified', conversation: conversationRef };
  }

  const server = createServer((request, response) => {
    void text(request)
      .then((body) => answer(request.url!, JSON.parse(body)))
      .then(
        (result) => response.end(JSON.stringify(result)),
        (error: Error) => response.writeHead(400).end(JSON.stringify({ error: error.message })),
      );
  });
  await new Promise<void>((listening) => server.listen(socket, listening));
  onTestFinished(() => {
    // Calls held back by the silence keep their connections open, which would keep the server from
    // closing.
    server.closeAllConnections();
    server.close();
  });

  return {
    socket,
    /** From now on it speaks for this installation. */
    serve<Installed extends Manifest>(installed: Installed): Installed {
      manifest = installed;
      return installed;
    },
    setRules: (next: typeof rules) => (rules = next),
    /** From now on no call of a tool is answered. */
    fallSilent: () => void (silence = new Promise(() => {})),
  };
}

/*
 * Opens the platform library's event connection, with its HTTP requests led through the caller's
 * post and its events to the caller's handlers.
 */
import { EventDispatcher, WSClient } from '@larksuiteoapi/node-sdk';

const nothing = () => {};
const logger = { error: nothing, warn: nothing, info: nothing, debug: nothing, trace: nothing };

export function openEventConnection({ appId, secret, origin, agent, handlers, post }) {
  const client = new WSClient({
    appId,
    appSecret: secret,
    domain: origin,
    agent,
    logger,
    // Its own one would follow a redirect with the secret.
    httpInstance: { request: ({ url, data }) => post(url, data) },
    handshakeTimeoutMs: 10_000,
    wsConfig: { pingTimeout: 30 },
  });
  const eventDispatcher = new EventDispatcher({ logger }).register(handlers);
  // Not awaited, so the caller gets the client while it still connects; a failed start closes it.
  client.start({ eventDispatcher }).catch(() => client.close({ force: true }));
  return client;
}

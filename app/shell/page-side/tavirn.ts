/*
 * Builds the object through which the page reaches the application. A request passes its arguments
 * to `side.ask` and returns the promise it gets; a listener goes to `side.onPush`, whose result
 * ends the registration.
 */
import { pushChannels, requestChannel, requestNames, type TavirnBridge } from '../../window-bridge/requests.js';
import { Failure } from '../../lib/contracts/failure.js';
import type { BridgeSide } from '../shell.js';

/** `window.tavirn`: one function for each request, and the four listener registrations. */
export function createTavirn(side: BridgeSide): TavirnBridge {
  // Checked at registration, so a wrong argument throws at its caller and not at the first push.
  const listen = (channel: string, refusal: string) => (listener: (...values: any[]) => void) => {
    if (typeof listener !== 'function') throw new Failure(refusal);
    return side.onPush(channel, listener);
  };
  const requests = Object.fromEntries(
    requestNames.map((name) => [name, (...args: unknown[]) => side.ask(requestChannel(name), ...args)]),
  );
  // The registrations follow the spread, so they would win over a request of the same name.
  return {
    ...requests,
    onChanged: listen(pushChannels.changed, 'invalid_change_listener'),
    onReceiverChanged: listen(pushChannels.receiver, 'invalid_status_listener'),
    onHistoryChanged: listen(pushChannels.history, 'invalid_history_listener'),
    onAuthorizationChanged: listen(pushChannels.authorization, 'invalid_authorization_listener'),
  } as TavirnBridge;
}

import type { BridgeSide, Off } from '../shell.js';
import { decode, encode } from './codec.js';

/** What travels to the page: the answer to one of its requests, or a push. */
export type Down =
  { number: number; value: unknown } | { number: number; failure: string } | { channel: string; values: unknown[] };

/** The page's half of the bridge. Texts go over an element that no page script can reach. */
export function createBridgeSide(page: Window & typeof globalThis): BridgeSide {
  // As the browser made them: a script of the page could replace them later to get hold of the line.
  const { CustomEvent } = page;
  const dispatch = Function.prototype.call.bind(page.EventTarget.prototype.dispatchEvent) as (
    target: EventTarget,
    event: Event,
  ) => boolean;
  const line = page.document.createElement('i');
  const waiting = new Map<number, { channel: string; done(value: unknown): void; failed(error: Error): void }>();
  const listeners = new Map<string, Set<(...values: any[]) => void>>();
  let asked = 0;

  line.addEventListener('down', (event) => {
    const message = decode((event as CustomEvent<string>).detail) as Down;
    if ('channel' in message) push(message.channel, message.values);
    else settle(message);
  });

  function settle(message: Exclude<Down, { channel: string }>): void {
    const request = waiting.get(message.number);
    waiting.delete(message.number);
    if (!request) return;
    if ('value' in message) request.done(message.value);
    else request.failed(new Error(`Error invoking remote method '${request.channel}': Error: ${message.failure}`));
  }

  function push(channel: string, values: unknown[]): void {
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener(...values);
      } catch (error) {
        page.reportError(error);
      }
    }
  }

  // The transport and this half start in any order, so each calls the other until the line is handed over.
  const hand = () => dispatch(page, new page.MouseEvent('tavirn-bridge', { relatedTarget: line }));
  page.addEventListener('tavirn-transport', hand);
  line.addEventListener('met', () => page.removeEventListener('tavirn-transport', hand));
  hand();

  return {
    expose(name, value) {
      Object.defineProperty(page, name, { value: Object.freeze(value), enumerable: true });
    },
    ask: (channel, ...args) =>
      new Promise((done, failed) => {
        const number = ++asked;
        const detail = encode({ number, channel, args });
        waiting.set(number, { channel, done, failed });
        dispatch(line, new CustomEvent('up', { detail }));
      }),
    onPush(channel, listener): Off {
      const entry = (...values: unknown[]) => void listener(...values);
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(entry));
      return () => void set.delete(entry);
    },
  };
}

import type { BridgeSide, Off } from '../shell.js';
import { decode, encode } from './codec.js';

/** What travels from the page. */
export interface Up {
  number: number;
  channel: string;
  args: unknown[];
  /** The number of an earlier request without arguments whose answer is still at hand; 0: none. */
  known: number;
}

/** What travels to the page: the answer to one of its requests, or a push. `same`: the answer that it knows. */
export type Down =
  | { number: number; value: unknown }
  | { number: number; same: true }
  | { number: number; failure: string }
  | { channel: string; values: unknown[] };

interface Waiting {
  channel: string;
  repeatable: boolean;
  done(value: unknown): void;
  failed(error: Error): void;
}

/** The page's half of the bridge. Texts go over an element that no page script can reach. */
export function createBridgeSide(page: Window & typeof globalThis): BridgeSide {
  // As the browser made them: a script of the page could replace them later to get hold of the line.
  const { CustomEvent } = page;
  const dispatch = Function.prototype.call.bind(page.EventTarget.prototype.dispatchEvent) as (
    target: EventTarget,
    event: Event,
  ) => boolean;
  const line = page.document.createElement('i');
  const waiting = new Map<number, Waiting>();
  /** As they came, by channel: every caller gets a copy of its own. */
  const answers = new Map<string, { number: number; text: string }>();
  const listeners = new Map<string, Set<(...values: any[]) => void>>();
  let asked = 0;

  line.addEventListener('down', (event) => {
    const text = (event as CustomEvent<string>).detail;
    const message = decode(text) as Down;
    if ('channel' in message) push(message.channel, message.values);
    else settle(message, text);
  });

  function settle(message: Exclude<Down, { channel: string }>, text: string): void {
    const { number } = message;
    const request = waiting.get(number);
    waiting.delete(number);
    if (!request) return;
    const { channel, repeatable, done, failed } = request;
    if ('failure' in message) {
      return failed(new Error(`Error invoking remote method '${channel}': Error: ${message.failure}`));
    }
    if ('same' in message) return done((decode(answers.get(channel)!.text) as { value: unknown }).value);
    if (repeatable) answers.set(channel, { number, text });
    done(message.value);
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
        const repeatable = args.length === 0;
        const known = repeatable ? (answers.get(channel)?.number ?? 0) : 0;
        const detail = encode({ number, channel, args, known } satisfies Up);
        waiting.set(number, { channel, repeatable, done, failed });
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

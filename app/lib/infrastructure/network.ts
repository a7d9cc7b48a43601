import type { Agent } from 'node:https';
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { isLoopback } from '../domain/loopback.js';

let proxyAgent: Agent | undefined;

/** For each program that calls out, before its first call. From then on `fetch` heeds the user's proxy. */
export async function prepareNetwork(): Promise<void> {
  // Node.js gives each address of a name a quarter of a second, in which a slow line opens no connection.
  setDefaultAutoSelectFamilyAttemptTimeout(2000);
  const setting = (name: string) => process.env[name] || process.env[name.toUpperCase()] || '';
  const proxy = setting('https_proxy');
  if (!proxy || /^socks/i.test(proxy)) return;
  const { throughProxy } = await import('./proxy.js');
  ({ fetch: globalThis.fetch, agent: proxyAgent } = throughProxy(proxy, exemptBy(setting('no_proxy'))));
}

/** `https` and `ws` know of no proxy, and need this for each address. */
export const agentFor = (address: string): Agent | undefined =>
  /^(https|wss):/.test(address) ? proxyAgent : undefined;

/** An exception holds for a name and all below it, at one port or at each. This computer is always one. */
export function exemptBy(setting: string): (host: string, port: string) => boolean {
  const exceptions = setting.toLowerCase().match(/[^\s,]+/g) ?? [];
  return (host, port) =>
    isLoopback(host) ||
    exceptions.some((exception) => {
      const [, name, only = port] = /^(?:\*?\.)?(.+?)(?::(\d+))?$/.exec(exception) ?? [];
      return exception === '*' || (only === port && `.${host}`.endsWith(`.${name}`));
    });
}

import type { IncomingMessage } from 'node:http';
import { check, type Answer } from '../http.js';
import type { Store } from '../store.js';
import { createFeishu } from './feishu/index.js';

/** One request to a platform, as if it had come to the platform's own address. */
export interface Visit {
  request: IncomingMessage;
  /** Such as "https://open.feishu.cn/open-apis/bot/v3/info". */
  url: URL;
  /** Where this computer finds all platforms: for links that a page shows. */
  root: string;
}

/** Gives nothing for what it doesn't know. */
export type Site = (visit: Visit) => Promise<Answer | undefined> | Answer | undefined;

/** The platforms that people work on, played on this computer: /platforms/HOST/… stands for https://HOST/… */
export function createPlatforms(store: Store) {
  /** By the end of the host. */
  const sites: Record<string, Site> = {
    ...createFeishu(store),
  };

  return async (request: IncomingMessage, address: URL): Promise<Answer> => {
    const [, host = '', rest = ''] = /^\/platforms\/([\w.-]+)(\/.*)?$/.exec(address.pathname) ?? [];
    const name = Object.keys(sites).find((end) => host === end || host.endsWith(`.${end}`));
    check(name, 'not_found', 404);
    const url = new URL(`https://${host}${rest || '/'}${address.search}`);
    const answer = await sites[name]!({ request, url, root: `${address.origin}/platforms` });
    check(answer, 'not_found', 404);
    return answer;
  };
}

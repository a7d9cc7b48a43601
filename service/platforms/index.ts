import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { Comment } from '../feedback.js';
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

/** The discussion, and what was added to it. */
export interface Written {
  id: string;
  native_id: string;
  /** Why it reaches nobody. */
  unheard?: string;
}

export interface Platform {
  /** By the end of the host. */
  sites: Record<string, Site>;
  /** What somebody writes on the platform itself, which tells the apps that it knows. Nothing if it isn't the place. */
  write?(comment: Comment, byAgent: boolean): Written | undefined;
  /** Whether the WebSocket is for this platform. */
  accept?(request: IncomingMessage, socket: Duplex, head: Buffer): boolean;
  /** Cuts every such connection. */
  disconnect?(): void;
}

/** The platforms that people work on, played on this computer: /platforms/HOST/… stands for https://HOST/… */
export function createPlatforms(store: Store, ...others: Platform[]) {
  const platforms: Platform[] = [createFeishu(store), ...others];
  const sites: Record<string, Site> = Object.assign({}, ...platforms.map((platform) => platform.sites));

  return {
    async answer(request: IncomingMessage, address: URL): Promise<Answer> {
      const [, host = '', rest = ''] = /^\/platforms\/([\w.-]+)(\/.*)?$/.exec(address.pathname) ?? [];
      const name = Object.keys(sites).find((end) => host === end || host.endsWith(`.${end}`));
      check(name, 'not_found', 404);
      const url = new URL(`https://${host}${rest || '/'}${address.search}`);
      const answer = await sites[name]!({ request, url, root: `${address.origin}/platforms` });
      check(answer, 'not_found', 404);
      return answer;
    },

    write(comment: Comment, byAgent = false): Written | undefined {
      for (const platform of platforms) {
        const written = platform.write?.(comment, byAgent);
        if (written) return written;
      }
      return undefined;
    },

    accept: (...upgrade: Parameters<NonNullable<Platform['accept']>>) =>
      platforms.some((platform) => platform.accept?.(...upgrade)),

    disconnect: () => platforms.forEach((platform) => platform.disconnect?.()),
  };
}

export type Platforms = ReturnType<typeof createPlatforms>;

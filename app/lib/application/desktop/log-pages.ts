import { randomUUID } from 'node:crypto';
import type { LogRecord } from '../../contracts/desktop/diagnostics.js';
import type { Now } from '../../contracts/time.js';

/** One page of the log as the window shows it, kept so that an export holds exactly what was on screen. */
interface RememberedPage {
  /** The login revision it was read under. */
  owner: number;
  at: number;
  data: string;
  total: number;
}

export interface LogPages {
  /** Answers the token that reads it again. */
  remember(result: { items: LogRecord[] }, owner: number): string;
  /** `undefined` once it has expired, and for another login. */
  read(token: unknown, owner: number): RememberedPage | undefined;
  clear(): void;
}

export function createLogPages({
  now = Date.now,
  ttl = 30 * 60_000,
  limit = 8,
}: { now?: Now; ttl?: number; limit?: number } = {}): LogPages {
  const pages = new Map<unknown, RememberedPage>();
  const expired = (page: RememberedPage) => now() - page.at > ttl;

  return {
    remember({ items }, owner) {
      for (const [token, page] of pages) if (expired(page) || pages.size >= limit) pages.delete(token);
      const token = randomUUID();
      pages.set(token, {
        owner,
        at: now(),
        data: items.map((item) => JSON.stringify(item)).join('\n'),
        total: items.length,
      });
      return token;
    },
    read(token, owner) {
      const page = pages.get(token);
      return page && page.owner === owner && !expired(page) ? page : undefined;
    },
    clear: () => pages.clear(),
  };
}

import { json, readJSON, type Answer } from '../../http.js';
import type { Site } from '../index.js';
import type { Apps, OpenPlatformApp } from './apps.js';

/** What an app asked. */
export interface OpenCall {
  app: OpenPlatformApp;
  url: URL;
  /** Those in the path, by the names in the route. */
  ids: Record<string, string>;
  /** The parsed body of a POST. */
  data: any;
}

/**
 * By method and path below /open-apis, such as "GET /drive/v1/files/:file". What a handler returns is answered beside
 * `code: 0`.
 */
export type OpenRoutes = Record<string, (call: OpenCall) => object>;

/** A refusal with the platform's own code. */
export class Refusal extends Error {
  constructor(
    readonly code: number,
    readonly status = 200,
    message = `refused with ${code}`,
  ) {
    super(message);
  }
}

/** Refuses what the app's administrator hasn't granted. */
export function needScope({ scopes }: OpenPlatformApp, ...anyOf: string[]): void {
  if (!anyOf.some((scope) => scopes.includes(scope))) throw new Refusal(99991672, 400);
}

const token = 'POST /auth/v3/tenant_access_token/internal';

export function createOpenAPI(apps: Apps, routes: OpenRoutes): Site {
  const patterns = Object.entries(routes).map(([route, handler]) => ({
    pattern: new RegExp(`^${route.replace(/:(\w+)/g, '(?<$1>[\\w-]+)')}$`),
    handler,
  }));

  function answer(call: string, authorization: string | undefined, url: URL, data: any): object | undefined {
    if (call === token) {
      const app = apps.find(data.app_id, data.app_secret);
      if (!app) throw new Refusal(10014);
      return { tenant_access_token: apps.issueToken(app), expire: 7200 };
    }
    const app = apps.caller(authorization);
    if (!app) throw new Refusal(99991663, 400);
    for (const { pattern, handler } of patterns) {
      const match = pattern.exec(call);
      if (match) return handler({ app, url, ids: { ...match.groups }, data });
    }
    return undefined;
  }

  return async ({ request, url }): Promise<Answer | undefined> => {
    if (!url.pathname.startsWith('/open-apis/')) return undefined;
    const data = request.method === 'POST' ? await readJSON(request) : undefined;
    const call = `${request.method} ${url.pathname.slice('/open-apis'.length)}`;
    try {
      const result = answer(call, request.headers.authorization, url, data);
      return result && json(200, { code: 0, ...result });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return json(error.status, { code: error.code, msg: error.message });
    }
  };
}

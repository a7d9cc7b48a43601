import { documentProviders, larkProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import { json, readJSON, type Answer } from '../../http.js';
import type { Store } from '../../store.js';
import type { Site, Visit } from '../index.js';
import { createApps, type OpenPlatformApp } from './apps.js';

/** What an app asked. A refusal has a code other than 0. */
export interface OpenCall {
  app: OpenPlatformApp;
  url: URL;
  /** The parsed body of a POST. */
  data: any;
}

/** By method and path below /open-apis. What a handler returns is answered beside `code: 0`. */
export type OpenRoutes = Record<string, (call: OpenCall) => object>;

/** Feishu and Lark: their open platform, which speaks alike on both addresses. */
export function createFeishu(store: Store): Record<string, Site> {
  const apps = createApps(store);
  const routes: OpenRoutes = {
    'GET /bot/v3/info': ({ app }) => ({ bot: { open_id: app.bot, app_name: app.name } }),
  };

  async function openAPI({ request, url }: Visit): Promise<Answer | undefined> {
    const path = url.pathname.slice('/open-apis'.length);
    const data = request.method === 'POST' ? await readJSON(request) : undefined;
    if (path === '/auth/v3/tenant_access_token/internal') {
      const app = apps.apps[data?.app_id];
      if (app?.secret !== data?.app_secret || !app) return json(200, { code: 10014, msg: 'app secret invalid' });
      return json(200, { code: 0, tenant_access_token: apps.issueToken(app), expire: 7200 });
    }
    const app = apps.caller(request.headers.authorization);
    if (!app) return json(400, { code: 99991663, msg: 'token invalid' });
    const handler = routes[`${request.method} ${path}`];
    return handler && json(200, { code: 0, ...handler({ app, url, data }) });
  }

  const open: Site = (visit) => (visit.url.pathname.startsWith('/open-apis/') ? openAPI(visit) : undefined);
  return Object.fromEntries(documentProviders.map((brand) => [new URL(larkProvider(brand).api).host, open]));
}

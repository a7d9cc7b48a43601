import { documentProviders, larkProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import type { Store } from '../../store.js';
import type { Site, Visit } from '../index.js';
import { appRoutes, createApps } from './apps.js';
import { createOpenAPI, type OpenRoutes } from './open-api.js';

/** Feishu and Lark: their open platform, which speaks alike on both addresses. */
export function createFeishu(store: Store): Record<string, Site> {
  const apps = createApps(store);
  const routes: OpenRoutes = {
    ...appRoutes,
  };
  /** Each answers what it knows of the open platform's own address. */
  const pages: Site[] = [createOpenAPI(apps, routes)];

  async function open(visit: Visit) {
    for (const page of pages) {
      const answer = await page(visit);
      if (answer) return answer;
    }
    return undefined;
  }

  return Object.fromEntries(documentProviders.map((brand) => [new URL(larkProvider(brand).api).host, open]));
}

/*
 * Joins the parts of the open platform into one Platform over a single store. A request to a
 * brand's API host is offered to the pages in turn until one answers, and one to its accounts host
 * goes to the registrations for that brand. Both brands share the same apps, events and documents.
 * WebSockets and their disconnection are left to the events.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { documentProviders, larkProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import type { Store } from '../../store.js';
import type { Platform, Site, Visit } from '../index.js';
import { appRoutes, createApps } from './apps.js';
import { createConsole } from './console.js';
import { createDocuments } from './documents.js';
import { createEvents } from './events.js';
import { messageRoutes } from './messages.js';
import { createOpenAPI, type OpenRoutes } from './open-api.js';
import { createRegistrations } from './registration.js';

/** Feishu and Lark: their open platform, which speaks alike on both addresses. */
export function createFeishu(store: Store): Platform {
  // The order follows the dependencies: events need the apps, and documents need both.
  const apps = createApps(store);
  const events = createEvents(store, apps);
  const documents = createDocuments(store, apps, events);
  const registrations = createRegistrations(apps);
  const routes: OpenRoutes = {
    ...appRoutes,
    ...documents.routes,
    ...messageRoutes(store.data),
  };
  /** Each answers what it knows of the open platform's own address. */
  const pages: Site[] = [createOpenAPI(apps, routes), events.endpoint, createConsole(store, apps)];

  async function open(visit: Visit) {
    for (const page of pages) {
      const answer = await page(visit);
      if (answer) return answer;
    }
    return undefined;
  }

  // Each brand gives two pairs of host and site, which become the lookup table below.
  const sites = documentProviders.flatMap((brand) => {
    const { api, accounts } = larkProvider(brand);
    return [
      [new URL(api).host, open],
      [new URL(accounts).host, registrations(brand)],
    ] as const;
  });

  return {
    sites: Object.fromEntries(sites),
    write: documents.write,
    accept(request: IncomingMessage, socket: Duplex, head: Buffer) {
      // Unlike the requests to sites, an upgrade still has its path on this service, so the host
      // is matched inside it. With false, createPlatforms asks the next platform.
      if (!/^\/platforms\/open\.[\w.]+\/events\?/.test(request.url ?? '')) return false;
      events.accept(request, socket, head);
      return true;
    },
    disconnect: events.disconnect,
  };
}

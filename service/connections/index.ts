/*
 * Combines the route groups of the platforms with two account settings and a shared state answer
 * into one route table. The browser steps are created once per store, and both the platform routes
 * and the returned `page` use that one object. The settings routes write to the account, and the
 * next `snapshot` reads them back.
 */
import { deliveryOf } from '../dispatches.js';
import { check, type Call, type Routes } from '../http.js';
import type { Store } from '../store.js';
import { createBrowserSteps } from './browser-steps.js';
import { settled } from './cloud.js';
import { codeHostRoutes } from './code-hosts.js';
import { desktopRoutes } from './desktop.js';
import { githubRoutes, githubState } from './github.js';
import { notionRoutes } from './notion.js';

/** The platforms that send feedback. */
export function createConnections(store: Store) {
  const steps = createBrowserSteps(store);

  function snapshot(call: Call) {
    const github = githubState(call.account);
    // GitHub's state goes first because it has its own `connections`, which the merged map below
    // must replace. Within that map GitHub's entries win over stored ones of the same name.
    return {
      ...github,
      connections: { ...settled(call.account.connections ?? {}), ...github.connections },
      contacts: {},
      default_contact: call.account.defaultContact ?? '',
      notifications_enabled: call.account.notificationsEnabled ?? false,
      delivery: { mode: deliveryOf(call.account).mode },
    };
  }

  return {
    routes: {
      'GET /api/v1/state': snapshot,
      'GET /api/v1/connections': snapshot,
      ...githubRoutes(steps),
      ...codeHostRoutes(steps),
      ...notionRoutes(steps),
      ...desktopRoutes(steps),

      'POST /api/v1/default': ({ account, data: { id } }) => {
        // An empty id passes, and reads back like a default that was never set.
        check(typeof id === 'string', 'invalid_contact');
        account.defaultContact = id;
        return {};
      },

      'POST /api/v1/connections/feishu/notifications': ({ account, data: { enabled } }) => {
        check(typeof enabled === 'boolean', 'invalid_notifications');
        account.notificationsEnabled = enabled;
        return {};
      },
    } satisfies Routes,

    /** Where the browser says yes to a platform. */
    page: steps.page,
  };
}

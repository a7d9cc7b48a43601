import { randomBytes } from 'node:crypto';
import { connectedPage, expiredPage } from './connect-page.js';
import { deviceOf } from './devices.js';
import { deliveryOf } from './dispatches.js';
import { check, type Answer, type Call, type Routes } from './http.js';
import type { Account, Store } from './store.js';

interface Attempt {
  platform: string;
  account: Account;
  status: 'pending' | 'connected' | 'expired';
}

/** By the path below /api/v1/connections/. */
const starts: Record<string, string> = {
  'github/authorize': 'github',
  'github/install': 'github',
  'github/connect': 'github',
  'notion/authorize': 'notion',
  'gitlab/authorize': 'gitlab',
  'gitee/authorize': 'gitee',
  'desktop/google/authorize': 'google',
  'desktop/google/picker': 'google',
  'desktop/gmail/authorize': 'gmail',
  'desktop/linear/authorize': 'linear',
  'desktop/clickup/authorize': 'clickup',
  'desktop/bitbucket/authorize': 'bitbucket',
  'desktop/frameio/authorize': 'frameio',
};
/** What these send goes to one computer, which has to prove itself first. */
const perDevice = new Set(['notion', 'gitlab', 'gitee', 'google', 'gmail']);

/** What everybody's GitHub account has. */
const installation = {
  repositories: { 7: { id: 7, repo: 'ann/garden', installation_id: 3 } },
  installations: { 3: { account: 'ann' } },
};

export function connect(account: Account, platform: string): void {
  account.connections = {
    ...account.connections,
    [platform]: { connected: true, enabled: true, status: 'authorized', display_name: account.user.name },
  };
}

/** The platforms that send feedback. Signing in to one is a visit to a page that says yes at once. */
export function createConnections({ data }: Store) {
  const attempts = new Map<string, Attempt>();

  function checkDevice(platform: string, { account, device }: Call) {
    const known = deviceOf(data, account, device);
    check(!perDevice.has(platform) || (known?.publicKey && !known.revoked), 'device_route_required', 403);
  }

  function start(platform: string, call: Call) {
    const { presentation } = call.data;
    const shown = /^(en|zh-CN)$/.test(presentation?.locale) && typeof presentation.openApp === 'boolean';
    check(shown, 'invalid_presentation');
    checkDevice(platform, call);
    const id = randomBytes(16).toString('hex');
    attempts.set(id, { platform, account: call.account, status: 'pending' });
    return { id, url: `${call.origin}/api/v1/connections/${platform}/begin?id=${id}` };
  }

  function operation({ account, data: { id, cancel } }: Call) {
    const attempt = attempts.get(id);
    check(attempt?.account === account, 'not_found', 404);
    if (cancel === true && attempt.status === 'pending') attempt.status = 'expired';
    return { status: attempt.status };
  }

  const desktopRoutes = (platform: string): Routes => ({
    [`POST /api/v1/connections/desktop/${platform}/operation`]: operation,
    [`POST /api/v1/connections/desktop/${platform}/status`](call) {
      checkDevice(platform, call);
      return call.account.connections?.[platform] ?? { connected: false };
    },
    [`POST /api/v1/connections/desktop/${platform}/disconnect`](call) {
      check(call.data.confirm === true, 'confirmation_required');
      checkDevice(platform, call);
      delete call.account.connections?.[platform];
      return {};
    },
  });

  const snapshot = ({ account }: Call) => ({
    connections: account.connections ?? {},
    ...(account.connections?.github ? installation : { repositories: {}, installations: {} }),
    overrides: {},
    contacts: {},
    default_contact: account.defaultContact ?? '',
    notifications_enabled: account.notificationsEnabled ?? false,
    delivery: { mode: deliveryOf(account).mode },
  });

  const startRoutes: Routes = Object.fromEntries(
    Object.entries(starts).map(([path, platform]) => [
      `POST /api/v1/connections/${path}`,
      (call: Call) => start(platform, call),
    ]),
  );

  return {
    routes: {
      'GET /api/v1/state': snapshot,
      'GET /api/v1/connections': snapshot,
      ...startRoutes,
      ...desktopRoutes('google'),
      ...desktopRoutes('gmail'),

      'POST /api/v1/connections/github/sync': ({ account, data: { all, id } }) => {
        check(all === true || id, 'invalid_synchronisation');
        check(account.connections?.github, 'github_authorization_required', 409);
        return {};
      },

      'POST /api/v1/default': ({ account, data: { id } }) => {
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
    page(query: URLSearchParams): Answer {
      const attempt = attempts.get(query.get('id') ?? '');
      if (attempt?.status !== 'pending') return expiredPage();
      attempt.status = 'connected';
      connect(attempt.account, attempt.platform);
      return connectedPage();
    },
  };
}

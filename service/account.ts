/*
 * Answers what a device asks about the account that comes with its request, and lets it change the
 * locale, which is written straight into that account.
 */
import { check, type Routes } from './http.js';
import { deviceOf } from './devices.js';
import type { Store } from './store.js';

export const accountRoutes = ({ data }: Store): Routes => ({
  'GET /api/v1/account': ({ account, device }) => {
    const { user, locale, plan, membership, usage, limits } = account;
    // A device that isn't found, or has no such setting, counts as enabled. A stored `false` is
    // kept.
    const enabled = deviceOf(data, account, device)?.enabled ?? true;
    return { user, locale, plan, membership, usage, limits, device: { enabled } };
  },

  'POST /api/v1/account/preferences': ({ account, data: { locale } }) => {
    check(locale === 'en' || locale === 'zh-CN', 'invalid_locale');
    account.locale = locale;
    return { locale };
  },

  'GET /api/v1/usage': ({ account: { usage, limits } }) => ({ usage, limits }),
});

/*
 * Builds the record of a Feishu app's permissions from two requests, first for the app and then
 * for its bot. The record is filled in step by step, so a failure returns whatever was learned
 * until then, with an error code beside it. Failures from the requests and from the checks end in
 * the same catch and are not thrown to the caller.
 */
import type { FeishuClient } from '../../../clients/sources/feishu/open-api.js';
import { codeOf, Failure, isCode } from '../../../contracts/failure.js';
import type { DocumentSource } from '../../../contracts/sources/connections-state.js';
import { beginning, str } from '../../../domain/facts.js';
import {
  consoleAddress,
  isGranted,
  registrationScopes,
  requiredScopes,
  tenantIdentityScope,
} from '../../../domain/sources/feishu/app-access.js';
import { isOpenId } from '../../../domain/sources/feishu/reference.js';

/** Asks the platform what the app may do, and who its bot is. What fails stands in the record. */
export async function checkPermissions(
  client: FeishuClient,
  appId: string,
): Promise<{ source: DocumentSource; botId?: string }> {
  const { provider } = client;
  const scopes = registrationScopes(provider);
  const source: DocumentSource = {
    app_id: appId,
    status: 'pending',
    permissions_ready: false,
    console_url: consoleAddress(provider, appId),
    permission_manifest: { scopes: { tenant: scopes, user: [] } },
  };
  // An empty name leaves the earlier one in place. The bot's name comes second and so replaces the
  // app's.
  const named = (name: unknown) => {
    if (str(name)) source.display_name = beginning(str(name), 100);
  };

  try {
    const answer = await client.request(`/application/v6/applications/${appId}?lang=zh_cn`);
    const app = answer?.app ?? answer?.application ?? {};
    named(app.app_name);
    const granted = new Set<string>();
    for (const { scope, token_types } of Array.isArray(app.scopes) ? app.scopes : []) {
      // A scope counts when it is granted for tenant tokens; one granted for user tokens alone
      // stays missing.
      if (Array.isArray(token_types) && token_types.includes('tenant')) granted.add(str(scope));
    }
    // Stored before the checks that throw, so a pending record can still show which scopes are
    // missing.
    source.permissions = scopes.map((name) => ({
      name,
      required: requiredScopes.includes(name),
      status: isGranted(name, granted) ? 'granted' : 'missing',
    }));
    if (!isGranted(tenantIdentityScope, granted)) throw new Failure('feishu_tenant_permission_required');
    const complete = requiredScopes.every((scope) => isGranted(scope, granted));
    // Granted scopes are not enough: an app without an online version stays pending too.
    if (!app.online_version_id || !complete) throw new Failure('feishu_permissions_pending');

    const bot = await client.bot();
    if (!isOpenId(bot.open_id)) throw new Failure('feishu_bot_identity_unavailable');
    named(bot.app_name);
    return { source: { ...source, permissions_ready: true, status: 'ready' }, botId: bot.open_id };
  } catch (error) {
    // The status is still 'pending' here, since 'ready' is set in the returned copy alone.
    return { source: { ...source, last_error: referenceCode(error) } };
  }
}

/** What may be shown and logged of a failure. */
export function referenceCode(error: unknown): string {
  const code = codeOf(error);
  // Text that is no valid code is replaced by a fixed one, so raw messages do not get into the
  // record.
  return isCode(code) ? code : 'feishu_reference_failed';
}

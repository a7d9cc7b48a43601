import { pluginError as pluginCode } from '../../../integrations/openclaw/diagnostics.mjs';
import { codeOf } from '../../contracts/failure.js';

const desktopOnly = new Set([
  'notion_object_unavailable',
  'notion_permission_denied',
  'notion_authorization_required',
  'notion_authorization_context_unavailable',
  'notion_service_not_configured',
  'notion_connection_changed',
  'notion_rate_limited',
  'notion_network_unavailable',
  'notion_api_unavailable',
  'notion_invalid_response',
  'invalid_notion_id',
  'invalid_notion_url',
]);

/** The code under which a failure may stand in the activity log. What came from outside could say anything. */
export function pluginError(error: unknown): string {
  const code = codeOf(error);
  return desktopOnly.has(code) ? code : pluginCode(error);
}

import { codeOf, systemCode } from '../../contracts/failure.js';

const known = new Set([
  'artifact_binding_upgrade_required',
  'artifact_binding_conflict',
  'artifact_binding_disabled',
  'artifact_binding_response_mismatch',
  'artifact_identity_invalid',
  'artifact_tenant_mismatch',
  'legacy_origin_preserved',
  'reply_outcome_unknown',
  'reply_receipt_mismatch',
  'reply_receipt_timeout',
  'tavirn_policy_unavailable',
  'tavirn_policy_timeout',
  'tavirn_desktop_unavailable',
  'tavirn_connection_unavailable',
  'tavirn_origin_timeout',
  'tavirn_origin_failed',
  'current_openclaw_identity_unavailable',
  'invalid_origin_request',
  'origin_registration_failed',
  'original_session_unavailable',
  'original_session_not_found',
  'original_agent_unavailable',
  'openclaw_plugin_reload_required',
  'openclaw_plugin_update_required',
  'selected_service_or_space_changed',
  'connection_operation_in_progress',
  'agent_rules_changed_reload',
  'login_required',
  'login_verification_required',
  'origin_marker_missing',
  'origin_marker_invalid',
  'origin_transport_upgrade_required',
  'github_issue_origin_upgrade_required',
  'unsupported_origin_marker_version',
  'origin_marker_mismatch',
  'origin_conflict',
  'permission_denied',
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

const unreachable = new Set(['ECONNREFUSED', 'ENOENT', 'EPIPE']);

/** The code under which a failure may stand in the activity log. What came from outside could say anything. */
export function pluginError(error: unknown): string {
  const code = codeOf(error);
  if (known.has(code)) return code;
  return unreachable.has(systemCode(error) ?? '') ? 'tavirn_desktop_unavailable' : 'plugin_operation_failed';
}

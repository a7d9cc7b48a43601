// Only known codes may reach a log: a failure's free text could say anything.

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
]);

const unreachable = new Set(['ECONNREFUSED', 'ENOENT', 'EPIPE']);

export function pluginError(value, fallback = 'plugin_operation_failed') {
  const code = typeof value === 'string' ? value : value?.message;
  if (known.has(code)) return code;
  return unreachable.has(value?.code) ? 'tavirn_desktop_unavailable' : fallback;
}

import type { DeliveryTarget } from '../../data-contracts/index.js';

/** The facts of a delivery whose change is a new step. When it was seen or displayed how is none. */
export function targetState(target: DeliveryTarget) {
  return {
    status: target.status,
    source_status: target.source_status,
    last_error: target.last_error,
    skip_reason: target.skip_reason,
    wait_reason: target.wait_reason,
    failure_cause: target.failure_cause,
    exit_code: target.exit_code,
    permission_tools: target.permission_tools,
    execution_started_at: target.execution_started_at,
    target_kind: target.target_kind,
    target_type: target.target_type,
    relationship: target.relationship,
    destination: target.target,
    batch_id: target.batch_id,
  };
}

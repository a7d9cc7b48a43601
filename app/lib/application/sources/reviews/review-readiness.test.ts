/*
 * Runs the readiness check over a table of cases, each giving what departs from a ready setup and
 * the expected error code, or an empty one if the check should pass. The same stubs stand in for
 * native runtimes and for OpenClaw; whether a case has a `runtime` decides which side is asked.
 */
import { expect, test } from 'vitest';
import { Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { Runtime } from '../../../data-contracts/index.js';
import { createReviewReadiness } from './review-readiness.js';

interface Case {
  runtime?: Runtime;
  enabled?: boolean;
  version?: string;
  /** What the conversation's check says. */
  conversation?: string;
  calling?: boolean;
}

function check({ runtime, enabled = true, version = '9.0.0', conversation, calling = false }: Case): Promise<void> {
  const look = async () => {
    if (conversation) throw new Failure(conversation);
  };
  const isReady = createReviewReadiness({
    native: { installedVersion: async () => version, check: look },
    openclaw: { pluginVersion: async () => version, checkSession: look },
  });
  // The key `one` has to match the target's agent below, since the native check finds the manifest
  // by it.
  const profile = {
    agent: '/bin/openclaw',
    integration: { installed: true, version: 2, enabled },
    runtimes: { one: { runtime, enabled } },
  } as unknown as ProfileView;
  const target = { session: 'session', agent: 'one', ...(runtime && { work_context: { runtime } }) };
  return isReady(profile, target, calling);
}

// The versions sit on both sides of the limit: 0.1.2 passes for codex and 0.1.1 doesn't, as do
// 0.2.3 and 0.2.2 for OpenClaw. The disabled runtime has an empty version as well, which shows
// that being enabled is checked first.
test.each<[Case, string]>([
  [{ runtime: 'codex', version: '0.1.2' }, ''],
  [{ runtime: 'codex', version: '0.1.1' }, 'review_plugin_update_required'],
  [{ runtime: 'codex', version: '' }, 'review_plugin_update_required'],
  [{ runtime: 'hermes', version: '0.1.1' }, ''],
  [{ runtime: 'codex', enabled: false, version: '' }, 'runtime_instance_unavailable'],
  [{ runtime: 'codex', conversation: 'runtime_busy' }, ''],
  [{ runtime: 'codex', conversation: 'original_session_not_found' }, 'original_session_not_found'],
  [{ runtime: 'codex', conversation: 'original_session_not_found', calling: true }, ''],
  [{ version: '0.2.3' }, ''],
  [{ version: '0.2.2' }, 'review_plugin_update_required'],
  [{ enabled: false }, 'agent_access_paused'],
  // Its plugin has no proof to show.
  [{ conversation: 'current_openclaw_identity_unavailable', calling: true }, 'current_openclaw_identity_unavailable'],
])('%j: "%s"', async (given, code) => {
  const checked = check(given);
  if (code) await expect(checked).rejects.toThrow(code);
  else await checked;
});

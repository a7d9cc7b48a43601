import { expect, test } from 'vitest';
import { receivingAgents, type ReceivingAgents } from './receiving-agents.js';

const openClaw = { agent: '/bin/openclaw', integration: { installed: true, version: 2, enabled: true } };
const paused = { ...openClaw, openClawPaused: true };
const rows = [
  { runtime: 'codex', instanceId: 'one', enabled: true, ready: true },
  { runtime: 'codex', instanceId: 'off', enabled: false, ready: true },
  { runtime: 'hermes', instanceId: 'two', enabled: true, ready: true },
] as const;
const routing = (...runtimes: string[]) => ({ runtimeRoutingVersion: 1, runtimes });

test.each<[string, typeof openClaw, typeof rows | [], Record<string, unknown> | null, ReceivingAgents | string]>([
  ['without routing only OpenClaw', openClaw, rows, {}, { openClaw: true, instances: [] }],
  ['what the service routes', openClaw, rows, routing('codex'), { openClaw: false, instances: ['one'] }],
  ['all', openClaw, rows, routing('openclaw', 'codex', 'hermes'), { openClaw: true, instances: ['one', 'two'] }],
  ['a paused OpenClaw alone', paused, [], routing('openclaw'), 'available_agent_required'],
  ['a native agent without routing', paused, rows, null, 'runtime_service_upgrade_required'],
])('%s', (_name, status, runtimes, capabilities, expected) => {
  const decide = () => receivingAgents(status, runtimes, capabilities);
  if (typeof expected === 'string') expect(decide).toThrow(expected);
  else expect(decide()).toEqual(expected);
});

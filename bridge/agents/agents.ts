import { Failure } from '../../app/lib/contracts/failure.js';
import { scriptModeVariable } from '../../app/lib/contracts/runtimes/runtime-driver.js';
import { agentEnvironment } from '../../app/lib/host/processes.js';
import { runFolder, type Assignment } from '../configuration.js';
import type { Target } from '../store/records.js';
import type { Agent } from './agent.js';
import { createNativeAgent } from './native.js';
import { createAskOpenClaw } from './openclaw-gateway.js';
import { createOpenClaw } from './openclaw.js';

interface Dependencies {
  assignment: Assignment;
  environment: NodeJS.ProcessEnv;
  wait(milliseconds: number): Promise<void>;
}

export type Agents = ReturnType<typeof createAgents>;

/** The driver passes it on to nobody. */
const scriptMode = { [scriptModeVariable]: '1' };

/** Every agent that bridge.json names, each with an environment that knows nothing of the account. */
export function createAgents({ assignment, environment, wait }: Dependencies) {
  const { configuration } = assignment;
  const { openclaw_bin: binary, runtime_node: node, runtime_helper: helper, timeout_seconds } = configuration;
  const shared = { timeoutSeconds: timeout_seconds, wait };
  const env = agentEnvironment(environment);
  const ask = createAskOpenClaw(binary, env);
  const openClaw = createOpenClaw({
    binary,
    environment: env,
    ask,
    ...shared,
    folderOf: (batch) => runFolder(assignment, batch),
  });
  const manifests = configuration.runtime_manifests;
  const native = createNativeAgent({ node, helper, environment: { ...env, ...scriptMode }, manifests, ...shared });

  function mayReceive(target: Target): boolean {
    if (isOpenClaw(target)) return !configuration.openclaw_paused && binary !== '';
    const { instanceId: instance = '', host = '' } = target.work_context!;
    if (!Object.hasOwn(manifests, instance)) return false;
    const { runtime_connection_hosts: hosts } = configuration;
    return !Object.hasOwn(hosts, instance) || hosts[instance]!.includes(host);
  }

  const isOpenClaw = ({ work_context }: Target) => (work_context?.runtime ?? 'openclaw') === 'openclaw';
  const of = (target: Target): Agent => (isOpenClaw(target) ? openClaw : native);

  return {
    /** The agent of a conversation, whatever the user has switched since: for what it already has. */
    of,
    /** The same, if new feedback may go there. */
    receiving(target: Target): Agent {
      if (!mayReceive(target)) throw new Failure('agent_access_paused');
      return of(target);
    },
  };
}

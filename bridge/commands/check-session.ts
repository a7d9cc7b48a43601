import { Failure } from '../../app/lib/contracts/failure.js';
import { agentEnvironment } from '../../app/lib/host/processes.js';
import { checkConversation, createAskOpenClaw } from '../agents/openclaw-gateway.js';
import { readAssignment } from '../configuration.js';

/** Whether this conversation of OpenClaw could get feedback. It may be busy: mostly it is the one that asks. */
export async function command([session_id, agent_id]: string[], file: string): Promise<void> {
  if (!session_id || !agent_id) throw new Failure('invalid_bridge_arguments');
  const { openclaw_bin } = readAssignment(file).configuration;
  const ask = createAskOpenClaw(openclaw_bin, agentEnvironment(process.env));
  await checkConversation(ask, { session_id, agent_id });
}

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ReplyReceipt } from '../../../app/lib/contracts/bridge.js';
import type { ConnectionAction, ConnectionAnswers } from '../../../app/lib/contracts/runtimes/connections.js';
import type { Release } from '../../../service/agents/openclaw/index.js';
import { localService } from '../account.js';
import { startApplication, type ApplicationOptions, type RunningApplication } from '../application.js';
import { placeBridge, placeRuntimePrograms } from '../programs.js';
import { temporaryFolder } from '../temporary.js';
import { startOpenClaw, type Place } from './agents.js';

/** Lets an application find the agents that lie in this home, and no others. */
export const agentsIn = (home: string) => ({
  TAVIRN_AGENT_HOME: home,
  TAVIRN_AGENT_PATH: `${home}/bin:${home}/.local/bin:/usr/bin:/bin`,
});

/** Asks as the panel of one runtime's connections does. */
export const panelFor =
  (application: RunningApplication) =>
  (runtime: string) =>
  <Action extends ConnectionAction>(action: Action, fields: object = {}): Promise<ConnectionAnswers[Action]> =>
    application.tavirn.api('/api/v1/runtimes', { runtime, action, ...fields });

/** A user who has signed in on a computer with agents, to an application with everything that it brings along. */
export async function applicationWithAgent<Agent>(
  install: (place: Required<Place>) => Promise<Agent>,
  { environment, ...options }: Partial<ApplicationOptions> = {},
) {
  const { service = await localService() } = options;
  // OpenClaw's plugin gets a folder beside it. It is there first, since hooks write into it as long as agents live.
  const dataFolder = join(temporaryFolder(), 'data');
  const home = temporaryFolder();
  const agent = await install({ home, service: service.address });
  const application = await startApplication({
    dataFolder,
    ...options,
    service,
    environment: { ...agentsIn(home), ...environment },
  });
  const { applicationFolder } = application.shell.app;
  await Promise.all([placeBridge(applicationFolder), placeRuntimePrograms(applicationFolder)]);
  await application.signIn();
  return {
    ...{ service, home, agent, application },
    panelOf: panelFor(application),
    /** The next start on this computer. */
    startAgain(more: NodeJS.ProcessEnv = {}) {
      const { dataFolder, vault } = application;
      const again = { service, dataFolder, vault, applicationFolder };
      return startApplication({ ...again, environment: { ...agentsIn(home), ...more } });
    },
    receipts(): ReplyReceipt[] {
      const [account] = readdirSync(join(application.dataFolder, 'spaces'));
      const folder = join(application.dataFolder, 'spaces', account!, 'bridge.json.state.reply-receipts');
      return readdirSync(folder).map((name) => JSON.parse(readFileSync(join(folder, name), 'utf8')) as ReplyReceipt);
    },
  };
}

/** The same with an OpenClaw that is connected. */
export async function connectedOpenClaw({
  release,
  ...options
}: Partial<ApplicationOptions> & { release?: Release } = {}) {
  const install = (place: Place) => startOpenClaw({ ...place, release });
  const { agent: openclaw, ...computer } = await applicationWithAgent(install, options);
  await computer.application.tavirn.agentIntegration({ action: 'install' });
  return { openclaw, ...computer };
}

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ReplyReceipt } from '../../app/lib/contracts/bridge.js';
import { localService } from './account.js';
import { startApplication, type ApplicationOptions } from './application.js';
import { placeBridge } from './bridge-program.js';
import { placeRuntimePrograms } from './runtime-programs.js';
import { temporaryFolder } from './temporary.js';

type Install<Agent> = (options: { home: string; service: string }) => Promise<Agent>;

/** A signed-in application, with everything that it brings along, on a computer with an agent. */
export async function applicationWithAgent<Agent extends { bin: string }>(
  runtime: string,
  install: Install<Agent>,
  options: Partial<ApplicationOptions> = {},
) {
  const service = await localService();
  const home = temporaryFolder();
  const agent = await install({ home, service: service.address });
  const application = await startApplication({
    ...options,
    service,
    environment: { TAVIRN_AGENT_HOME: home, TAVIRN_AGENT_PATH: `${agent.bin}:/usr/bin:/bin` },
  });
  const { applicationFolder } = application.shell.app;
  await Promise.all([placeBridge(applicationFolder), placeRuntimePrograms(applicationFolder)]);
  await application.signIn();
  const [account] = readdirSync(join(application.dataFolder, 'spaces'));
  const receipts = join(application.dataFolder, 'spaces', account!, 'bridge.json.state.reply-receipts');
  return {
    ...{ service, home, agent, application },
    /** As the panel of this agent's connections asks. */
    ask: (action: string, input: object = {}): Promise<any> =>
      application.tavirn.api('/api/v1/runtimes', { runtime, action, ...input }),
    receipts: () =>
      readdirSync(receipts).map((name) => JSON.parse(readFileSync(join(receipts, name), 'utf8')) as ReplyReceipt),
  };
}

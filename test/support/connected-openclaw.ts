import { join } from 'node:path';
import type { OpenClaw, Release } from '../../service/agents/openclaw/index.js';
import type { LocalService } from '../../service/server.js';
import { localService } from './account.js';
import { startApplication } from './application.js';
import { placeBridge } from './bridge-program.js';
import { startOpenClaw } from './openclaw.js';
import { temporaryFolder } from './temporary.js';
import type { testVault } from './vault.js';

/** Where an application finds this OpenClaw, and no other agent. */
export const leadingTo = (openclaw: OpenClaw) => ({
  TAVIRN_AGENT_HOME: openclaw.home,
  TAVIRN_AGENT_PATH: `${openclaw.bin}:/usr/bin:/bin`,
});

interface Options {
  release?: Release;
  vault?: ReturnType<typeof testVault>;
  service?: LocalService;
}

/** A user who has signed in and connected OpenClaw. */
export async function connectedOpenClaw({ release, vault, service: given }: Options = {}) {
  const service = given ?? (await localService());
  const openclaw = await startOpenClaw({ service: service.address, release });
  const application = await startApplication({
    service,
    vault,
    // The plugin gets a folder beside it.
    dataFolder: join(temporaryFolder(), 'data'),
    environment: leadingTo(openclaw),
  });
  await placeBridge(application.shell.app.applicationFolder);
  await application.signIn();
  await application.tavirn.agentIntegration({ action: 'install' });
  return { service, openclaw, application };
}

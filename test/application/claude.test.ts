import { expect, test } from 'vitest';
import { localService } from '../support/account.js';
import { startApplication } from '../support/application.js';
import { placeBridge } from '../support/bridge-program.js';
import { installClaude } from '../support/claude.js';
import { placeRuntimePrograms } from '../support/runtime-programs.js';
import { temporaryFolder } from '../support/temporary.js';

async function begin() {
  const service = await localService();
  const home = temporaryFolder();
  const claude = await installClaude({ home, service: service.address });
  const application = await startApplication({
    service,
    environment: { TAVIRN_AGENT_HOME: home, TAVIRN_AGENT_PATH: `${claude.bin}:/usr/bin:/bin` },
  });
  const { applicationFolder } = application.shell.app;
  await Promise.all([placeBridge(applicationFolder), placeRuntimePrograms(applicationFolder)]);
  await application.signIn();
  const ask = (request: object): Promise<any> =>
    application.tavirn.api('/api/v1/runtimes', { runtime: 'claude-code', ...request });
  return { service, claude, application, ask };
}

test('feedback goes on in the conversation that made the work', async () => {
  const { service, claude, application, ask } = await begin();
  const installed = await ask({ action: 'install' });
  console.log(installed);
  const url = 'https://github.com/ann/garden/pull/7';
  const conversation = await claude.open();
  console.log(JSON.stringify(await conversation.say(`Look after ${url}`)));
  console.log(await ask({ action: 'detect' }), (await application.status()).runtimes);
  await application.tavirn.start();
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  const delivered = () => claude.transcript(conversation.id)[1];
  await expect.poll(delivered, { timeout: 15_000 }).toBeDefined();
  console.log(JSON.stringify(delivered(), null, 1));
  expect(delivered()!.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
});

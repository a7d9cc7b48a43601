import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { systemCode } from '../app/lib/contracts/failure.js';
import { createClaude } from './agents/claude/index.js';
import { createCodex, type Codex } from './agents/codex/index.js';
import { createDsh } from './agents/dsh/index.js';
import { createHermes } from './agents/hermes/index.js';
import { createOpenClaw } from './agents/openclaw/index.js';
import { startService } from './server.js';

const { values } = parseArgs({
  options: {
    port: { type: 'string' },
    state: { type: 'string' },
    /** A home folder for agents to try the application with. */
    agents: { type: 'string' },
  },
});
const port = values.port === undefined ? undefined : Number(values.port);

try {
  const service = await startService({ port, state: values.state });
  const agent = (name: string) => ({
    home: values.agents!,
    program: join(import.meta.dirname, `${name}.js`),
    service: service.address,
  });
  let codex: Codex | undefined;
  const openclaw = values.agents && (await createOpenClaw(agent('openclaw')));
  if (openclaw) {
    // Its agents make pull requests, and the window can't connect platforms yet.
    service.control.connect({ platform: 'github' });
    await openclaw.start();
    await createClaude(agent('claude'));
    codex = await createCodex(agent('codex'));
    await createDsh(agent('dsh'));
    const program = join(import.meta.dirname, 'hermes');
    await createHermes({ ...agent('hermes'), program, follower: join(import.meta.dirname, 'follower.js') });
  }
  console.log(JSON.stringify({ address: service.address }));
  const stop = () => {
    if (openclaw) void openclaw.stop();
    void codex?.stopAppServer();
    void service.stop();
  };
  process.once('SIGTERM', stop).once('SIGINT', stop);
} catch (error) {
  const taken = systemCode(error) === 'EADDRINUSE';
  console.error(taken ? 'The port is in use. Is the service running already? Else choose one with --port.' : error);
  process.exitCode = 1;
}

import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { systemCode } from '../app/lib/contracts/failure.js';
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
  const program = join(import.meta.dirname, 'openclaw.js');
  const openclaw = values.agents && (await createOpenClaw({ home: values.agents, program, service: service.address }));
  if (openclaw) await openclaw.start();
  console.log(JSON.stringify({ address: service.address }));
  const stop = () => {
    if (openclaw) void openclaw.stop();
    void service.stop();
  };
  process.once('SIGTERM', stop).once('SIGINT', stop);
} catch (error) {
  const taken = systemCode(error) === 'EADDRINUSE';
  console.error(taken ? 'The port is in use. Is the service running already? Else choose one with --port.' : error);
  process.exitCode = 1;
}

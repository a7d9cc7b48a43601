import { parseArgs } from 'node:util';
import { systemCode } from '../app/lib/contracts/failure.js';
import { startAgents } from './agents/start.js';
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
  let stopAgents: (() => Promise<void>) | undefined;
  if (values.agents) stopAgents = await startAgents(values.agents, service.address);
  console.log(JSON.stringify({ address: service.address }));
  // One fault mustn't take the service from everybody.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) process.on(event, console.error);
  const stop = () => {
    void stopAgents?.();
    void service.stop();
  };
  process.once('SIGTERM', stop).once('SIGINT', stop);
} catch (error) {
  const taken = systemCode(error) === 'EADDRINUSE';
  const { port } = error as { port?: number };
  console.error(taken ? `Another program uses port ${port}, where the service has to be. End that one first.` : error);
  process.exitCode = 1;
}

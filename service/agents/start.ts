import { join } from 'node:path';
import { createClaude } from './claude/index.js';
import { createCodex } from './codex/index.js';
import { createDsh } from './dsh/index.js';
import { createHermes } from './hermes/index.js';
import { createOpenClaw } from './openclaw/index.js';

/** Installs all agents that run here, from the programs of the build. What it gives ends those that have started. */
export async function startAgents(home: string, service: string): Promise<() => Promise<void>> {
  const built = import.meta.dirname;
  const optionsOf = (name: string) => ({ home, service, program: join(built, `${name}.js`) });
  const openclaw = await createOpenClaw(optionsOf('openclaw'));
  await openclaw.start();
  await createClaude(optionsOf('claude'));
  const codex = await createCodex(optionsOf('codex'));
  await createDsh(optionsOf('dsh'));
  await createHermes({ home, service, program: join(built, 'hermes'), follower: join(built, 'follower.js') });
  return async () => {
    await Promise.all([openclaw.stop(), codex.stopAppServer()]);
  };
}

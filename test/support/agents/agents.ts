import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createClaude } from '../../../service/agents/claude/index.js';
import { createCodex } from '../../../service/agents/codex/index.js';
import { createDsh } from '../../../service/agents/dsh/index.js';
import { createHermes } from '../../../service/agents/hermes/index.js';
import { createOpenClaw, type Release } from '../../../service/agents/openclaw/index.js';
import { createOpenCode } from '../../../service/agents/opencode/index.js';
import { placeProgram } from '../programs.js';
import { temporaryFolder } from '../temporary.js';

/* The agents to try Tavirn with, on a computer that goes with the test. So does all that they start. */

export interface Place {
  home?: string;
  /** The local service's address. */
  service?: string;
}

async function optionsOf(agent: string, { home = temporaryFolder(), service = 'http://127.0.0.1:9' }: Place) {
  return { home, service, program: await placeProgram(`service/agents/${agent}/main.ts`, agent) };
}

function closing<Args extends unknown[], Opened extends { close(): Promise<void> }>(
  open: (...args: Args) => Promise<Opened>,
) {
  return async (...args: Args) => {
    const opened = await open(...args);
    onTestFinished(opened.close);
    return opened;
  };
}

/** Its gateway runs. */
export async function startOpenClaw({ release, ...place }: Place & { release?: Release } = {}) {
  const openclaw = await createOpenClaw({ ...(await optionsOf('openclaw', place)), release });
  onTestFinished(openclaw.stop);
  await openclaw.start();
  return openclaw;
}

export async function installClaude(place: Place = {}) {
  const claude = await createClaude(await optionsOf('claude', place));
  return { ...claude, open: closing(claude.open) };
}

export async function installCodex(place: Place = {}) {
  const codex = await createCodex(await optionsOf('codex', place));
  onTestFinished(() => codex.stopAppServer());
  return { ...codex, open: closing(codex.open), openApart: closing(codex.openApart) };
}

export async function installHermes({ home = temporaryFolder(), service = 'http://127.0.0.1:9' }: Place = {}) {
  const program = join(import.meta.dirname, '../../../service/agents/hermes');
  const follower = await placeProgram('service/agents/follower.ts', 'follower');
  const hermes = await createHermes({ home, service, program, follower });
  onTestFinished(hermes.stopGateway);
  return { ...hermes, open: closing(hermes.open) };
}

export async function installDsh(place: Place = {}) {
  const dsh = await createDsh(await optionsOf('dsh', place));
  return { ...dsh, open: closing(dsh.open) };
}

export async function installOpenCode(place: Place = {}) {
  const openCode = await createOpenCode(await optionsOf('opencode', place));
  return { ...openCode, open: closing(openCode.open) };
}

/*
 * Sets up Claude Code in a home of its own, so that it talks to the scripted model and asks none
 * of its first questions. The settings and the state file are written before any terminal opens.
 * open and begin then both work through createTerminals in the garden folder, while damage edits
 * the same state file later.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readJSON } from '../../../service/agents/files.js';
import { createTerminals, type Terminal } from '../terminal.js';
import { environmentOf, programOf, type RealAgent, type Surroundings } from './agent.js';

/** Of a key that its user has approved, Claude Code keeps the last characters. */
const key = 'made-up-key-0123456789abcdefghij';

interface RealClaude extends RealAgent<Terminal> {
  garden: string;
  /** A conversation that needs no terminal. */
  begin(message: string): Promise<void>;
}

export function installClaudeCode({ home, model }: Surroundings): RealClaude {
  const garden = join(home, 'garden');
  const state = join(home, '.claude.json');
  for (const folder of ['bin', 'garden', '.claude']) mkdirSync(join(home, folder), { recursive: true });
  symlinkSync(programOf('@anthropic-ai-claude-code', '.bin/claude'), join(home, 'bin/claude'));
  const env = {
    ANTHROPIC_BASE_URL: model.address,
    ANTHROPIC_API_KEY: key,
    DISABLE_AUTOUPDATER: '1',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  };
  // Tavirn's tools and cd run without asking; a permission question would leave a scripted turn
  // waiting.
  const permissions = { allow: ['mcp__tavirn', 'Bash(cd:*)'] };
  writeFileSync(join(home, '.claude/settings.json'), JSON.stringify({ env, permissions }));
  // As after its first start.
  const first = { hasCompletedOnboarding: true, customApiKeyResponses: { approved: [key.slice(-20)], rejected: [] } };
  // Trust is stored under the full path of the folder, so this key has to be the very folder in
  // which the terminals open.
  writeFileSync(state, JSON.stringify({ ...first, projects: { [garden]: { hasTrustDialogAccepted: true } } }));

  const open = createTerminals({ cwd: garden, env: environmentOf(home) });
  return {
    garden,
    async open() {
      const terminal = open('claude', '/exit');
      // Returns once the prompt is drawn, so that nobody types before Claude Code listens.
      await terminal.shows(/❯/);
      return terminal;
    },
    async begin(message) {
      // The message stands between single quotes in the command, so it must not contain one
      // itself.
      await open(`claude --bg '${message}'`, '').shows(/CLOSED/);
    },
    async damage() {
      // Read anew, so that what has been added to the file since stays; only the top-level
      // mcpServers are emptied.
      writeFileSync(state, JSON.stringify({ ...readJSON<object>(state), mcpServers: {} }));
    },
  };
}

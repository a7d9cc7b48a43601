/** By native runtime. */
export const agentCommands = new Map([
  ['claude-code', 'claude'],
  ['codex', 'codex'],
  ['hermes', 'hermes'],
  ['deepseek-harness', 'dsh'],
  ['opencode', 'opencode'],
]);

/** For a Hermes that works, but doesn't tell its version. */
export const unknownVersion = '版本未知';

/** The version in the output of `--version`, '' when there is none. */
export function localVersion(runtime: string, output: string): string {
  const line = output.trim().split(/\r?\n/, 1)[0]!;
  if (runtime === 'deepseek-harness') return /\b\d+\.\d+\.\d+(?:-[\w.]+)?/.exec(line)?.[0] ?? '';
  if (runtime === 'hermes') {
    const unknown = /\bv?unknown\b(?:\s*\(([\d.]+)\))?/i.exec(line);
    if (unknown) return unknown[1] ? `构建 ${unknown[1]}` : unknownVersion;
  }
  return /\bv?(\d+\.\d+\.\d+)\b/.exec(line)?.[1] ?? '';
}

import type { Rules } from '../../../app/lib/contracts/openclaw/rules.js';

/** By section: the text that somebody began from, and theirs. A section may have none. */
export type Changes = Record<string, { from?: string; to?: string }>;

export function changesBetween(before: Rules, after: Rules): Changes {
  const sections = Object.keys({ ...before, ...after }).filter((section) => before[section] !== after[section]);
  return Object.fromEntries(sections.map((section) => [section, { from: before[section], to: after[section] }]));
}

/** A change that began from another text would take back what was written since. */
export function withChanges(rules: Rules, changes: Changes): Rules {
  const changed = { ...rules };
  for (const [section, { from, to }] of Object.entries(changes)) {
    if (rules[section] !== from) continue;
    if (to === undefined) delete changed[section];
    else changed[section] = to;
  }
  return changed;
}

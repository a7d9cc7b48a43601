import type { Rules, RulesPolicy } from '../../../app/lib/contracts/openclaw/rules.js';

/** What somebody has typed and not saved yet, as long as the application runs. By account and platform. */
const drafts = new Map<string, { revision: number; rules: Rules }>();

export const keepDraft = (place: string, { revision }: RulesPolicy, rules: Rules) =>
  void drafts.set(place, { revision, rules: { ...rules } });

export const forgetDraft = (place: string) => void drafts.delete(place);

/** The draft that belongs to these rules. One made from older rules would take back what has changed since. */
export function draftOf(place: string, { revision, rules }: RulesPolicy): Rules {
  const draft = drafts.get(place);
  return { ...(draft?.revision === revision ? draft.rules : rules) };
}

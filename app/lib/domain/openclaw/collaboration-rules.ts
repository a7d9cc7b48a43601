import english from '../../../locales/en.json' with { type: 'json' };
import { Failure } from '../../contracts/failure.js';
import type { Rules } from '../../contracts/openclaw/rules.js';
import { isRecord } from '../json.js';
import { bindingRule, defaultFeishuCommentRule, defaultRules } from './default-rules.js';
import { superseded } from './superseded-rules.js';

export { bindingRule, defaultFeishuCommentRule, defaultRules };

const sizeLimit = 16_384;
const commentSection = /^[a-z][a-z0-9_-]{0,31}(?:\/[a-z][a-z0-9_-]{0,31}){2}$/;

export const isPlatformSection = (section: string): section is keyof typeof defaultRules =>
  Object.hasOwn(defaultRules, section);

export const isSection = (section: unknown): section is string =>
  typeof section === 'string' && (isPlatformSection(section) || commentSection.test(section));

/** The complete set: platforms without a text get their default. */
export function validateRules(value: unknown): Rules {
  if (!isRecord(value)) throw new Failure('invalid_agent_rules');
  const given = Object.entries(value as Rules);
  if (!given.every(([section, text]) => isSection(section) && typeof text === 'string')) {
    throw new Failure('invalid_agent_rules');
  }
  const chosen = given.filter(([section, text]) => !superseded[section]?.includes(text));
  return { ...defaultRules, ...Object.fromEntries(chosen) };
}

/** The same for what a user saves. It counts whole: this is what agents get, and what is read again. */
export function acceptRules(value: unknown): Rules {
  const rules = validateRules(value);
  const size = new TextEncoder().encode(Object.values(rules).join('\n')).length;
  if (size > sizeLimit) throw new Failure('agent_rules_too_large');
  return rules;
}

const builtIn = new Set<string>([...Object.values(defaultRules), bindingRule, defaultFeishuCommentRule]);

/** What an agent reads for a stored text: its English if it is one of ours, whatever language the user reads. */
export function pluginRuleText(value: string): string {
  if (!builtIn.has(value) || !Object.hasOwn(english, value)) return value;
  return (english as Record<string, string>)[value]!;
}

/** The one text for the agents, for the platforms that feedback may come from. */
export function composeRules(rules: Rules, providers: readonly string[]): string {
  const textOf = (section: string) => pluginRuleText((rules[section] ?? '').trim());
  const own = providers.filter((provider) => isPlatformSection(provider));
  const sections = providers.length ? ['common', ...own].map(textOf).filter(Boolean) : [];
  const protocol = sections.length ? [pluginRuleText(bindingRule)] : [];
  return [...sections, ...protocol, textOf('browser')].filter(Boolean).join('\n\n');
}

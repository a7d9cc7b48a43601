/*
 * Checks the rules for agents from the user's input to the text that is sent: validation fills in
 * defaults, saving adds a size limit, and composing picks sections for the active platforms. The
 * last test covers the function that lists such platforms from connection state. Expected texts
 * are looked up in the English dictionary, so rewording an entry there doesn't break the cases.
 */
import { expect, test } from 'vitest';
import english from '../../../locales/en.json' with { type: 'json' };
import { pluginUpdatePlatforms } from './active-platforms.js';
import {
  acceptRules,
  bindingRule,
  composeRules,
  defaultRules,
  pluginRuleText,
  validateRules,
} from './collaboration-rules.js';
import { superseded } from './superseded-rules.js';

const { common, github, browser } = defaultRules;

test('completes a set of rules, and refuses what it does not know', () => {
  const own = { github: '', 'feishu/docx/comment': 'Kurz.' };
  // The superseded browser text gives way to today's default, while the empty github text stays:
  // an empty string is a choice and not a gap.
  expect(validateRules({ ...own, browser: superseded.browser![0]! })).toEqual({ ...defaultRules, ...own });
  // A comment section needs three lower-case parts, so a capital or only two parts fail.
  // `constructor` fails because only own members of the defaults count as platforms.
  const cases: [unknown, string][] = [
    [[], 'invalid_agent_rules'],
    [{ 'Feishu/docx/comment': '' }, 'invalid_agent_rules'],
    [{ 'feishu/comment': '' }, 'invalid_agent_rules'],
    [{ constructor: '' }, 'invalid_agent_rules'],
    [{ github: 1 }, 'invalid_agent_rules'],
  ];
  for (const [rules, code] of cases) expect(() => validateRules(rules), code).toThrow(code);

  // `browser` is left out of what is given, yet its default counts towards the size, because the
  // limit is applied to the completed set.
  const { browser: _, ...others } = defaultRules;
  // With github empty, this is the size of everything else, line breaks between sections included.
  // Each "x" adds one byte, so 16,384 - size letters fill the limit exactly, and one more exceeds
  // it.
  const size = new TextEncoder().encode(Object.values({ ...defaultRules, github: '' }).join('\n')).length;
  const withGithub = (length: number) => ({ ...others, github: 'x'.repeat(length) });
  const [full, tooMuch] = [withGithub(16_384 - size), withGithub(16_384 - size + 1)];
  expect(acceptRules(full)).toEqual({ ...full, browser });
  expect(() => acceptRules(tooMuch)).toThrow('agent_rules_too_large');
  // Nobody loses rules that were saved before.
  expect(validateRules(tooMuch)).toEqual({ ...tooMuch, browser });
});

test('tells agents what concerns the active platforms, in English unless the user wrote it', () => {
  const read = (text: string) => (english as Record<string, string>)[text];
  // Each case holds the user's rules, the active platforms and the expected sections in order.
  // Without platforms only the browser text is left; linear and websub have no section, so they
  // bring just the common one. Blank texts vanish, and the binding rule goes with them when no
  // section remains. The line break after the github text is trimmed before the lookup, so it
  // still turns into English.
  const cases: [Record<string, string>, string[], (string | undefined)[]][] = [
    [{}, [], [read(browser)]],
    [{}, ['linear', 'websub'], [read(common), read(bindingRule), read(browser)]],
    [{ github: ' ' }, ['github'], [read(common), read(bindingRule), read(browser)]],
    [
      { common: `${github}\n`, browser: '' },
      ['lark', 'notion'],
      [read(github), read(defaultRules.lark), read(defaultRules.notion), read(bindingRule)],
    ],
    [{ common: '', github: '', browser: '自己写的' }, ['github'], ['自己写的']],
  ];
  for (const [rules, providers, sections] of cases) {
    expect(composeRules(validateRules(rules), providers)).toBe(sections.join('\n\n'));
  }
  // Fails when a default text has no English entry, since it would then reach agents in Chinese.
  expect(Object.values(defaultRules).map(pluginRuleText).join()).not.toMatch(/\p{Script=Han}/u);
});

test('knows the platforms that feedback may come from', () => {
  const repositories = { 1: { id: 1, repo: 'a/b' } };
  const live = { connected: true, scopes: [{ state: 'live' }] };
  // Frame.io is live but needs authorization, so it is missing from the result, while ClickUp
  // counts without a live scope because it subscribes by itself. A ready Feishu source that is
  // switched off doesn't count.
  const cases: [Parameters<typeof pluginUpdatePlatforms>[0], string[]][] = [
    [undefined, []],
    [{ repositories }, ['github']],
    [{ repositories, overrides: { 'id:1': { disabled: true } } }, []],
    [{ repositories, connections: { github: { authorization: { status: 'revoked' } } } }, []],
    [
      { repositories: { 1: { id: 1, repo: 'feishu/x' }, 2: { id: 2, repo: 'a/b', object: { provider: 'feishu' } } } },
      [],
    ],
    [
      {
        connections: { notion: { status: 'authorized' }, websub: live, linear: live, google: { connected: true } },
        lark_source: { status: 'ready' },
      },
      ['lark', 'google', 'linear', 'websub', 'notion'],
    ],
    [
      {
        connections: {
          clickup: { connected: true, auto_subscribe: true },
          frameio: { ...live, needs_authorization: true },
        },
      },
      ['clickup'],
    ],
    [
      {
        feishu_source: { status: 'ready', enabled: false },
        gitlab_local: { instances: [{ instance: 'git.example', enabled: true }] },
      },
      ['gitlab'],
    ],
  ];
  for (const [state, platforms] of cases)
    expect(pluginUpdatePlatforms(state), JSON.stringify(state)).toEqual(platforms);
});

/*
 * Covers two things the OpenClaw integration relies on: whether the user's configuration lets the
 * plugin in, and what can be read from the command line's output. The policy table runs each
 * configuration under three combinations of features and strictness. The output tests pair
 * accepted lines with near misses, because a wrong match would be taken as proof of an option, a
 * reload or an owner.
 */
import { expect, test } from 'vitest';
import { hasCliCommand, hasCliOption, missingPluginOwner, reloadReceipt, selectedEntry } from './command-output.js';
import { assertOpenClawPolicy } from './plugin-policy.js';

const id = 'tavirn-origin';
/**
 * Without an argument `enabled` is undefined, which is neither a refusal nor enough to run.
 */
const entry = (enabled?: boolean, hooks = {}) => ({ entries: { [id]: { enabled, hooks } } });
const open = { allowConversationAccess: true };

/** Whether a section may get the plugin, and whether the plugin works with it: on OpenClaw before and since 2026.4.24. */
test.each<[unknown, boolean, boolean, boolean]>([
  [{}, true, false, false],
  [entry(true), true, true, false],
  [entry(true, open), true, true, true],
  [entry(false, open), false, false, false],
  [{ ...entry(true, open), enabled: false }, false, false, false],
  [{ ...entry(true, open), deny: [id] }, false, false, false],
  [{ ...entry(true, open), allow: [] }, true, true, true],
  [{ ...entry(true, open), allow: ['other'] }, true, false, false],
  [{ ...entry(true, open), allow: [id, 'other'] }, true, true, true],
  [entry(true, { allowConversationAccess: false }), false, false, false],
  [entry(true, { ...open, allowPromptInjection: false }), false, false, false],
])('%j', (plugins, ...expected) => {
  // Turns the assertion into a boolean, so any failure counts as a refusal, whatever its code.
  const passes = (conversationPolicy: boolean, requireEnabled: boolean) => {
    try {
      assertOpenClawPolicy(plugins, { conversationPolicy }, requireEnabled);
      return true;
    } catch {
      return false;
    }
  };
  // The order matches the table's columns: may be installed, works without the conversation
  // policy, works with it. An enabled entry without hooks gives true, true, false, since only the
  // last call demands `allowConversationAccess`.
  expect([passes(true, false), passes(false, true), passes(true, true)]).toEqual(expected);
});

test('reads options and commands where a help declares them', () => {
  const help =
    'Usage: --force\n\n  \u001b[32m-l, --link\u001b[0m  Link\n  --expect <json>\n  reload <id>\nOptions reload\n';
  // `force` stands only in the unindented usage line, and `exp` is merely the start of `expect`.
  // `link` is found because colour codes are removed first.
  const options = ['force', 'link', 'expect', 'exp'].filter((name) => hasCliOption(help, name));
  expect(options).toEqual(['link', 'expect']);
  expect([hasCliCommand(help, 'reload'), hasCliCommand('reload it', 'reload')]).toEqual([true, false]);
});

// A receipt counts only with this plugin's id and a generation above 0, and a sign that the
// replacement failed or a restart is due overrides it.
test.each([
  [`x\n\u001b[1mReloaded plugin "${id}" (generation 7).\u001b[0m`, 7],
  [`Reloaded plugin '${id}' (generation 0)`, undefined],
  [`Reloaded plugin "other" (generation 7).`, undefined],
  [`Reloaded plugin "${id}" (generation 7). Replacement not applied`, undefined],
  [`{"restartRequired": true} Reloaded plugin "${id}" (generation 7).`, undefined],
])('the receipt in %j is %s', (output, generation) => {
  expect(reloadReceipt(output)).toBe(generation);
});

test('reads which copy was chosen, and that nobody owns the plugin', () => {
  // The path may contain spaces; it ends where ". Rebuild" begins.
  expect(selectedEntry(`a\n${id}: Selected entry: /a b/index.mjs. Rebuild it first.\n`)).toBe('/a b/index.mjs');
  expect(missingPluginOwner(`plugin '${id}' has ambiguous package ownership`)).toBe(true);
  expect(missingPluginOwner(`Plugin "other" has ambiguous package ownership`)).toBe(false);
});

/*
 * Runs the rules service against real rules files in a temporary folder, with the account, the
 * connections and the plugin's activation under the test's control. `begin` gives each test its
 * own service and a mutable `account`; changing its scope or integration plays a switch of account
 * or a new installation. The tests cover competing saves, damaged files, an account left in
 * mid-save, and the plugin's reports.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { Failure } from '../../contracts/failure.js';
import type { IntegrationRecord } from '../../contracts/profile.js';
import { defaultRules } from '../../domain/openclaw/collaboration-rules.js';
import { readRules, writeRules } from '../../host/openclaw/rules-file.js';
import { createRulesService, type RulesContext } from './rules.js';

function begin(integration?: IntegrationRecord) {
  const folder = temporaryFolder();
  const account = { scope: 'a', integration };
  const captureContext = (): RulesContext => {
    // Fixed at capture, so that `assertCurrent` fails for this context once `account.scope` has
    // changed.
    const { scope } = account;
    const assertCurrent = () => {
      if (account.scope !== scope) throw new Failure('selected_service_or_space_changed');
    };
    // Reads the integration at each call: `current()` sees later changes, while the context's
    // `owner` keeps what held at capture.
    const owner = () => ({ integration: account.integration });
    const current = () => (assertCurrent(), owner());
    const file = join(folder, scope, 'agent-rules.json');
    return { owner: owner(), epoch: 1, revision: 1, scope, signal: undefined, assertCurrent, current, file };
  };
  // The one repository is what makes `github` appear among the providers once the state has been
  // fetched.
  const deps = {
    sourceState: vi.fn(async () => ({ repositories: { 1: { id: 1 } } })),
    activate: vi.fn(async () => {}),
    record: vi.fn(),
    changed: vi.fn(),
  };
  const rules = createRulesService({
    captureContext,
    storage: { read: ({ file }) => readRules(file), write: ({ file }, data) => writeRules(file, data) },
    // In milliseconds; observations carry whole seconds, so 5900 shows up as 5.
    now: () => 5900,
    ...deps,
  });
  return { ...deps, rules, account, file: () => captureContext().file };
}

test('saves only over the revision that the user saw', async () => {
  const { rules, file, changed } = begin();
  const save = (revision: number, github: string) => rules.query({ action: 'save', revision, rules: { github } });
  // Rules never saved count as revision 1, so the first save must name 1 and yields 2. Sections
  // left out keep their defaults.
  expect(await save(1, 'first')).toMatchObject({ revision: 2, rules: { ...defaultRules, github: 'first' } });
  // Both start from revision 2 and would write 3. Whichever comes second finds 3 in the file,
  // where it needs 2, and is refused.
  const results = await Promise.allSettled([save(2, 'second'), save(2, 'third')]);
  // Either may get there first.
  expect(results.sort((a, b) => (a.status < b.status ? -1 : 1))).toMatchObject([
    { status: 'fulfilled' },
    { status: 'rejected', reason: { message: 'agent_rules_changed_reload' } },
  ]);
  // One call for the first save and one for the winner; the refused save announces nothing.
  expect(changed).toHaveBeenCalledTimes(2);
  // The backup holds the revision before the last one written: 2, now that 3 is in the file.
  expect(JSON.parse(readFileSync(`${file()}.backup`, 'utf8'))).toMatchObject({ revision: 2 });

  const reset = (revision: number, section: string) => rules.query({ action: 'reset', revision, section });
  expect((await reset(3, 'github')).rules.github).toBe(defaultRules.github);
  // Names the current revision, 4, because the revision is checked before the section.
  await expect(reset(4, 'nowhere')).rejects.toThrow('invalid_agent_rules');
  await expect(reset(3, 'github')).rejects.toThrow('agent_rules_changed_reload');
  // A readable file with an unknown version is refused, not replaced by the defaults.
  writeFileSync(file(), '{"version":2}');
  await expect(rules.query()).rejects.toThrow('unsupported_agent_rules_version');
});

test('after a power cut the rules that were saved before take the place of the damaged ones', async () => {
  const { rules, file } = begin();
  await rules.query({ action: 'save', revision: 1, rules: { github: 'first' } });
  await rules.query({ action: 'save', revision: 2, rules: { github: 'second' } });
  writeFileSync(file(), '');
  // The second save made revision 3 and left 2 in the backup, so the answer goes back to `first`.
  expect(await rules.query()).toMatchObject({ revision: 2, rules: { github: 'first' } });
  for (const damaged of [file(), `${file()}.backup`]) writeFileSync(damaged, '{"ver');
  expect(await rules.query()).toMatchObject({ revision: 1, rules: defaultRules });
});

test('never writes for an account that was left, nor shows it the state of another', async () => {
  const { rules, account, sourceState } = begin();
  // A local query doesn't ask the service, so nothing is known of the connections yet.
  expect((await rules.query({ local: true })).providers).toEqual([]);
  expect((await rules.query()).providers).toEqual(['github']);
  const saved = rules.query({ action: 'save', revision: 1, rules: { github: 'x' } });
  // The save has captured account `a` and is still reading its file, so the switch happens before
  // anything is written.
  account.scope = 'b';
  await expect(saved).rejects.toThrow('selected_service_or_space_changed');
  // The connections fetched for `a` are bound to its scope, so `b` gets none of them, and reads
  // its own file.
  expect(await rules.query({ local: true })).toMatchObject({ revision: 1, providers: [] });
  expect(sourceState).toHaveBeenCalledOnce();
  await rules.drain();
});

test('the first rules that a new copy of the plugin gives out prove that it runs', async () => {
  const pending = { installed: true, installationId: 'new', reloadRequired: true };
  const { rules, account, activate, record } = begin(pending);
  const { fingerprint } = await rules.query({ local: true });
  const observe = (input: object) => rules.observe({ revision: 1, fingerprint, installationId: 'new', ...input });
  // Both wrong reports must fail before `activate`, or an old copy could vouch for the new one.
  await expect(observe({ fingerprint: 'old' })).rejects.toThrow('agent_rules_changed_reload');
  await expect(observe({ installationId: 'old' })).rejects.toThrow('openclaw_plugin_reload_required');
  expect(activate).not.toHaveBeenCalled();
  await observe({});
  expect(activate).toHaveBeenCalledOnce();
  expect(record).toHaveBeenLastCalledWith('rules_provided', expect.objectContaining({ revision: 1 }));
  expect((await rules.query({ local: true })).observed).toEqual({
    binding: 'a',
    revision: 1,
    installationId: 'new',
    at: 5,
  });

  account.integration = { ...pending, installPersisted: true, enabled: false };
  // A report without a fingerprint is accepted on its revision alone, and recorded without
  // providers or text size.
  await observe({ fingerprint: undefined });
  expect(record).toHaveBeenLastCalledWith('hook_observed', { revision: 1 });
  // Still one call: a disabled plugin is not activated by its report.
  expect(activate).toHaveBeenCalledOnce();
  account.integration = { ...pending, installPersisted: true, enabled: true };
  await observe({});
  expect(activate).toHaveBeenCalledTimes(2);
});

/*
 * Checks what the plugin diagnostics keep in memory and what they write to the log, for each scope
 * apart. The log writer here records its line and then fails, so the tests also show that
 * recording carries on without a working log.
 */
import { expect, test } from 'vitest';
import { createPluginDiagnostics, type PluginEventInput } from './plugin-diagnostics.js';

/**
 * A fixed clock, so whole entries can be compared.
 */
const at = '2026-05-01T08:00:00.000Z';
const begin = () => {
  const lines: unknown[] = [];
  const write = async (...line: unknown[]) => {
    lines.push(line);
    throw new Error('disk full');
  };
  return { lines, ...createPluginDiagnostics({ write, now: () => at }) };
};

test('keeps the latest result of each stage, and only details of known form', () => {
  const { record, snapshot, lines } = begin();
  record('a', 'loaded', { diagnosticsVersion: 2 });
  record('a', 'hook_requested');
  // Pairs of input and what is kept. 16,384 bytes and 60,000 ms are kept, while 16,385 and 60,001
  // are dropped, as is revision 0. Repeated and unlisted providers go, and free error text becomes
  // a general code.
  const cases: [PluginEventInput, object][] = [
    [
      { revision: 1, textBytes: 16_384, durationMS: 60_000 },
      { rule_revision: 1, text_bytes: 16_384, duration_ms: 60_000 },
    ],
    [{ revision: 0, textBytes: 16_385, durationMS: 60_001, action: 'rm -rf', verified: 'yes' }, {}],
    [{ providers: ['github', 'gitlab', 'github', 'notion'] }, { providers: ['github', 'notion'] }],
    [{ error: 'notion_rate_limited' }, { error: 'notion_rate_limited' }],
    [{ error: 'what the user wrote' }, { error: 'plugin_operation_failed' }],
    [{ error: Object.assign(new Error('connect'), { code: 'ENOENT' }) }, { error: 'tavirn_desktop_unavailable' }],
  ];
  for (const [input, kept] of cases) {
    // The exact comparison also proves that details of an earlier record do not linger in the
    // next.
    expect(record('a', 'rules_provided', input).hook).toEqual({ event: 'rules_provided', at, ...kept });
  }
  record('a', 'tool_started', { action: 'bind' });
  expect(snapshot('a')).toEqual({
    hookRequests: 1,
    runtime: { event: 'loaded', at, diagnosticsVersion: 0 },
    hook: expect.objectContaining({ event: 'rules_provided' }),
    prepare: null,
    confirm: null,
    bind: { event: 'tool_started', at, action: 'bind' },
  });
  expect(lines[0]).toEqual(['plugin', '插件代码已加载', { event: 'loaded', at }]);
  const written = lines.length;
  expect(() => record('a', 'constructor')).toThrow('invalid_plugin_diagnostic');
  expect(() => record('', 'loaded')).toThrow('invalid_plugin_diagnostic');
  // Refused records leave no log line either.
  expect(lines).toHaveLength(written);
});

test('forgets the scope that came first when a ninth one comes', () => {
  const { record, snapshot } = begin();
  for (const scope of '12345678') record(scope, 'hook_requested');
  // A second record does not make scope '1' newer: it is still the first to go.
  record('1', 'hook_requested');
  // Reading an unknown scope must not take up a place, so '1' still has its count of 2 afterwards.
  snapshot('9');
  expect(snapshot('1').hookRequests).toBe(2);
  // The ninth scope pushes out '1', whose count reads 0 again, while '2' and '9' have 1 each.
  record('9', 'hook_requested');
  expect(['1', '2', '9'].map((scope) => snapshot(scope).hookRequests)).toEqual([0, 1, 1]);
});

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { createLogger } from '../../host/activity-log.js';
import { writeDiagnosticFile } from '../../host/application-files.js';
import { queryLogs } from '../../host/log-query.js';
import { createDiagnosticsService } from './diagnostics.js';
import { createLogPages } from './log-pages.js';

async function setUp() {
  const root = temporaryFolder();
  const clock = heldClock();
  const target = join(root, 'saved');
  const log = createLogger(
    () => root,
    () => [],
    clock.now,
  );
  await log('desktop', '启动');
  const account = { epoch: 1, clearing: false };
  const state = { connected: true, rejected: false, revision: 4 };
  const asked: unknown[] = [];
  // Tests replace `answer` to choose the outcome and `shown` to make something happen while the
  // dialog is open.
  const dialog = { answer: { canceled: false, path: target } as { canceled: boolean; path?: string }, shown() {} };
  const diagnostics = createDiagnosticsService({
    account,
    loginSession: { state },
    logPages: createLogPages({ now: clock.now }),
    storage: { query: (query) => queryLogs(root, query, [], clock.now()), write: writeDiagnosticFile },
    environment: { version: '1.2.3', platform: 'linux', architecture: 'x64' },
    chooseFile: async (options) => {
      asked.push(options);
      dialog.shown();
      return dialog.answer;
    },
    displayLocale: () => 'zh-CN',
  });
  return { diagnostics, log, clock, target, account, state, asked, dialog };
}

test('exports the whole log as one document', async () => {
  const { diagnostics, target, asked } = await setUp();
  const answer = await diagnostics.export();
  const text = await readFile(target, 'utf8');
  // The message has 2 characters but takes 6 bytes in UTF-8, so a count of characters would come
  // out too small.
  const bytes = Buffer.byteLength(text);
  expect(answer).toEqual({ ok: true, bytes });
  expect(JSON.parse(text)).toMatchObject({
    version: 1,
    application: '1.2.3',
    retention: { days: 7, maxBytes: 20_971_520 },
    recordCount: 1,
    logs: [{ message: '启动' }],
  });
  expect(asked).toEqual([
    { defaultPath: 'Tavirn-diagnostics.json', message: `全部保留日志：1 条，${bytes} 字节；已脱敏` },
  ]);
});

test('exports the page as it was shown, until it expires or the login changes', async () => {
  const { diagnostics, log, clock, state, target } = await setUp();
  const { pageToken, items } = await diagnostics.read();
  // Written after the page was read, so it must be missing from the exported page.
  await log('desktop', 'later');
  await diagnostics.export({ scope: 'page', pageToken });
  expect(await readFile(target, 'utf8')).toBe(JSON.stringify(items[0]));

  // Revision 5 does not match the 4 under which the page was remembered. Going back to 4 makes it
  // readable again, so a refused lookup does not discard the page.
  state.revision++;
  await expect(diagnostics.export({ scope: 'page', pageToken })).rejects.toThrow('log_page_expired');
  state.revision--;
  // Together with the first page these make eight, and the first can still be exported. The ninth
  // read pushes it out, although it was used just before.
  for (let page = 0; page < 7; page++) await diagnostics.read();
  expect(await diagnostics.export({ scope: 'page', pageToken })).toMatchObject({ ok: true });
  const { pageToken: ninth } = await diagnostics.read();
  await expect(diagnostics.export({ scope: 'page', pageToken })).rejects.toThrow('log_page_expired');
  await clock.advance(30 * 60_000 + 1);
  await expect(diagnostics.export({ scope: 'page', pageToken: ninth })).rejects.toThrow('log_page_expired');
});

test('writes nothing when the dialog is cancelled or the account changes behind it', async () => {
  const { diagnostics, dialog, account, target } = await setUp();
  dialog.answer = { canceled: true };
  expect(await diagnostics.export()).toEqual({ canceled: true });
  dialog.answer = { canceled: false, path: target };
  // Moves the epoch from 1 to 2 after the text was built but before it is written, so only the
  // check behind the dialog can stop the export.
  dialog.shown = () => account.epoch++;
  await expect(diagnostics.export()).rejects.toThrow('log_page_expired');
  await expect(readFile(target)).rejects.toThrow('ENOENT');
  await expect(diagnostics.export({ scope: 'some' as 'all' })).rejects.toThrow('invalid_log_query');
});

/*
 * Checks the English wording of log lines and of the retention period, using the real
 * translations. Each table row pairs an input with the text expected for it.
 */
import { expect, test } from 'vitest';
import type { LogRecord } from '../../../app/lib/contracts/desktop/diagnostics.js';
import { loadScreenTexts, localize } from '../../foundation/translation.js';
import { logEntryMessage } from './log-texts.js';
import { retentionText } from './retention.js';

// The texts must be loaded before the tests run, since the expected results are English.
await loadScreenTexts();

// The same renewal message is translated with its error code and left in Chinese without it.
// Unknown codes and foreign sentences also come through untouched.
test.each<[LogRecord, string]>([
  [{ message: '续租请求超时', stage: 'renew', error: 'service_timeout' }, 'Renewing the lease: Request timed out.'],
  [
    { message: '连接 Tavirn 服务返回 HTTP 503', module: 'service', error: 'server_http_503' },
    'Connecting to Tavirn: HTTP 503.',
  ],
  [{ message: '续租请求超时', stage: 'renew' }, '续租请求超时'],
  [{ message: '推送握手失败（HTTP 502）', module: 'push', error: 'push_http_502' }, 'Push handshake failed (HTTP 502)'],
  [{ message: 'healthy', module: 'service', status: 'healthy' }, 'Running normally'],
  [{ message: 'uncertain' }, 'Delivery to the original conversation needs verification.'],
  [{ message: '服务连接成功' }, 'Service connection successful'],
  [{ message: 'codex_not_found', error: 'codex_not_found' }, 'Codex wasn’t found. Install it, then scan again.'],
  [{ message: 'device_route_unreadable' }, 'device_route_unreadable'],
  [{ message: '连接 Ana 的说明' }, '连接 Ana 的说明'],
  [{}, ''],
])('the log line %j reads %j', (row, text) => {
  expect(logEntryMessage(row, localize)).toBe(text);
});

// 5400 seconds are 1.5 hours, which rounds to 2; an item limit of 0 leaves out the part about
// entries.
test.each([
  [undefined, 'Not provided by the service'],
  [{ historySeconds: 86_400, historyItems: 100 }, '24 hours / 100 entries'],
  [{ historySeconds: 3600, historyItems: 1 }, '1 hour / 1 entry'],
  [{ historySeconds: 5400, historyItems: 0 }, '2 hours'],
])('a history of %j is kept for %j', (limits, text) => {
  expect(retentionText(limits)).toBe(text);
});

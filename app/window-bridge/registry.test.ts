/*
 * Checks which requests are answered, and with which code the others fail, in the various states
 * of the gates. Each test builds its own bridge with open gates, closes or delays some of them,
 * and sends requests through the registered channels. The table runs through all request names for
 * each state; the tests after it cover waiting, a replaced window and failures.
 */
import { expect, test, vi } from 'vitest';
import type { Sender, ShellWindow } from '../shell/shell.js';
import { registerDesktopIpc, type RequestGates, type RequestHandlers } from './registry.js';
import { requestNames, type RequestName } from './requests.js';

function bridge(state: Partial<RequestGates> = {}) {
  // The sender is recognised by identity, so this empty object acts as the main frame and another
  // object would be refused.
  const page = {};
  const window = { destroyed: false, isMainFrame: (sender: Sender) => sender === page } as ShellWindow;
  const channels = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  // Built from requestNames, so a new request gets a mock and enters the table's test by itself.
  // Each mock returns its own name, which shows whose handler ran.
  const handlers = Object.fromEntries(
    requestNames.map((name) => [name, vi.fn(() => name)]),
  ) as unknown as RequestHandlers;
  const log = vi.fn(async () => {});
  registerDesktopIpc({
    requests: { answer: (channel, handler) => void channels.set(channel, handler) },
    handlers,
    gates: {
      window: () => window,
      started: async () => {},
      loginChecked: async () => {},
      maintenance: () => false,
      storageFailed: () => false,
      quitting: () => false,
      admissionClosed: () => false,
      recoveringCredentials: () => false,
      clearingAccount: () => false,
      ...state,
    },
    log,
    clean: (text) => text.replace('hush', '[REDACTED]'),
  });
  const ask = async (name: RequestName, args: unknown[] = [], sender: Sender = page) =>
    channels.get(`tavirn:${name}`)!(sender, ...args);
  /** The names that get an answer, and the one code with which all others fail. */
  const outcome = async () => {
    const answered: string[] = [];
    // A Set folds equal codes: after a failed start-up 38 of the 40 requests fail, yet one code is
    // left. A second entry would reveal a request refused for another reason.
    const codes = new Set<string>();
    for (const name of requestNames) {
      await ask(name).then(
        () => answered.push(name),
        (error: Error) => codes.add(error.message),
      );
    }
    return { answered, codes: [...codes] };
  };
  return { ask, outcome, handlers, log, page };
}

const yes = () => true;
/**
 * Both pass after the sender check alone, before another gate is read, and so are answered in each
 * state of the table.
 */
const whatever = ['startupStatus', 'quit'];

// A row holds a title, the gates that differ from open ones, the names that are answered and the
// codes of the rest. For quitting, the filter lower-cases first, so that `recoverPreferences`
// drops out along with `preferences`.
test.each<[string, Partial<RequestGates>, string[], string[]]>([
  ['running', {}, [...requestNames], []],
  ['start-up failed', { started: () => Promise.reject(new Error('x')) }, whatever, ['desktop_startup_failed']],
  ['maintenance', { maintenance: yes }, ['status', ...whatever], ['service_maintenance']],
  [
    'storage recovery',
    { storageFailed: yes },
    ['status', ...whatever, 'recoverStorage', 'update', 'logs', 'exportLogs', 'openURL'],
    ['storage_migration_failed'],
  ],
  [
    'quitting',
    { quitting: yes },
    requestNames.filter((name) => !name.toLowerCase().includes('preferences')),
    ['application_is_quitting'],
  ],
  [
    'admission closed',
    { admissionClosed: yes },
    ['status', ...whatever, 'copy', 'accountAvatar', 'storage', 'logs', 'openURL'],
    ['connection_operation_in_progress'],
  ],
  ['clearing the account', { clearingAccount: yes }, ['status', ...whatever], ['connection_operation_in_progress']],
])('%s: who is answered', async (_state, gates, answered, codes) => {
  const result = await bridge(gates).outcome();
  // Only membership counts, so both sides are sorted.
  expect(result.answered.sort()).toEqual([...answered].sort());
  expect(result.codes).toEqual(codes);
});

test('a read joins the credential recovery that closed admission, a restart does not', async () => {
  const { ask } = bridge({ admissionClosed: yes, recoveringCredentials: yes });
  // No input counts as a read.
  await expect(ask('recoverCredentials')).resolves.toBeTruthy();
  await expect(ask('recoverCredentials', [{ action: 'restart' }])).rejects.toThrow('connection_operation_in_progress');
});

test('a window that was replaced while its request waited gets no answer', async () => {
  let start = () => {};
  let current = {} as ShellWindow;
  const first = { destroyed: false, isMainFrame: () => true } as unknown as ShellWindow;
  current = first;
  const { ask, handlers } = bridge({
    window: () => current,
    started: () => new Promise<void>((done) => (start = done)),
  });
  // Runs without a break up to the wait for the start-up, so the first window has already accepted
  // the sender and `start` holds the resolver.
  const waiting = ask('account');
  current = { destroyed: false, isMainFrame: () => false } as unknown as ShellWindow;
  start();
  // The second sender check, after the wait, asks for the window anew and finds one that doesn't
  // know this sender.
  await expect(waiting).rejects.toThrow('invalid_ipc_sender');
  expect(handlers.account).not.toHaveBeenCalled();
});

test('what needs the account waits until its login was checked', async () => {
  let checked = () => {};
  const { ask, handlers } = bridge({ loginChecked: () => new Promise<void>((done) => (checked = done)) });
  const waiting = ask('account');
  // If one of these waited for the login check too, this line would hang until the test times out.
  // Meanwhile `account` gets far enough to set `checked`.
  await Promise.all([ask('status'), ask('preferences'), ask('disconnect')]);
  expect(handlers.account).not.toHaveBeenCalled();
  checked();
  expect(await waiting).toBe('account');
});

test('a failure reaches the window as its cleaned code, even when the log cannot be written', async () => {
  const { ask, handlers, log } = bridge();
  vi.mocked(handlers.api).mockRejectedValue(new Error('bad_answer: hush'));
  log.mockRejectedValue(new Error('ENOSPC'));
  await expect(ask('api', ['/api/v1/state'])).rejects.toThrow('bad_answer: [REDACTED]');
  // The log gets the text as it was thrown; only the window's copy is cleaned.
  expect(log).toHaveBeenCalledWith('desktop', 'bad_answer: hush');
});

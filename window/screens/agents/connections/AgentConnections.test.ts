/*
 * Drives the connections list, its drawer and its wizard through a mounted component, with a
 * scripted computer behind the runtimes address. Each test starts with `connections`, which can
 * replace single answers at the start or later through `answerWith`, and then counts the requests
 * by their action. Time is faked, so the polling of a check moves only when a test advances the
 * clock. Many of the tests are about order: answers that come late, never, or after the user has
 * gone elsewhere.
 */
import { flushPromises } from '@vue/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mounted } from '../../../../test/support/window/mounted.js';
import { scriptedAgents } from '../../../../test/support/window/scripted/agent-data.js';
import { fail } from '../../../../test/support/window/scripted/main-process.js';
import AgentConnections from './AgentConnections.vue';

// Only timeouts and the date are faked. Promises still settle by themselves, so `flushPromises`
// works without moving the clock.
beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));
afterEach(() => vi.useRealTimers());

type Handler = (input: Record<string, any>) => unknown;

/** `agents` answers instead of the scripted computer where it gives something. */
async function connections(runtime = 'codex', agents: Handler = () => undefined) {
  const computer = scriptedAgents();
  // Kept in a variable that the handler reads at each request, so `answerWith` takes effect on a
  // component that is already mounted.
  let answer = agents;
  const page = await mounted(AgentConnections, {
    props: { runtime },
    prepare({ store, scripted }) {
      store.state.page = 'agents';
      // A handler that returns undefined or null leaves the request to the scripted computer, so a
      // test only needs to spell out the actions it changes. Other addresses get an empty object.
      scripted.answer('api', (address: string, input: Record<string, any>) =>
        address === '/api/v1/runtimes' ? (answer(input) ?? computer(input)) : {},
      );
    },
  });
  const press = async (name: string) => {
    page.button(name).click();
    await flushPromises();
  };
  const requests = () => page.asked('api').flatMap(([address, input]) => (address === '/api/v1/runtimes' ? input : []));
  // Takes the place of the page's own `asked`, since it is returned after the spread. It counts
  // only requests to the runtimes address that carry the given action.
  const asked = (action: string) => requests().filter((input: any) => input.action === action) as any[];
  return {
    ...page,
    press,
    asked,
    answerWith: (next: Handler) => (answer = next),
    open: async (index: number) => {
      await page.wrapper.findAll('[data-row]')[index]!.trigger('click');
      await flushPromises();
    },
    // The last dialog in the document is the one read, as more than one may be there. Without a
    // dialog the text is empty, which tests use to show that everything is closed.
    dialog: () => [...document.querySelectorAll('[role=dialog]')].at(-1)?.textContent ?? '',
  };
}

test('a check asks only once its prompt was copied, then until the agent has answered', async () => {
  const { open, press, asked, dialog } = await connections();
  await open(1);
  // Ten seconds pass with the prompt on show but not copied, and not one status request may go
  // out.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asked('connection-check-status')).toHaveLength(0);
  await press('Copy prompt');
  await vi.advanceTimersByTimeAsync(0);
  expect(asked('connection-check-status')).toHaveLength(1);
  // Counted from the copying, this is 1499 ms: still a single request, and the button still says
  // that the prompt was copied.
  await vi.advanceTimersByTimeAsync(1499);
  expect([asked('connection-check-status').length, dialog().includes('Copied')]).toEqual([1, true]);
  // Now at 2000 ms the button offers copying again.
  await vi.advanceTimersByTimeAsync(501);
  expect(dialog()).toContain('Copy prompt');
  // The clock ends at 0 + 1499 + 501 + 2499 = 4499 ms, by which time the third request has brought
  // the pass.
  await vi.advanceTimersByTimeAsync(2499);
  expect(dialog()).toContain('Environment check passed.');
  // What is used up takes no focus from the button that has gone.
  expect(document.querySelector('[role=dialog] textarea')!.getAttribute('tabindex')).toBe('-1');
  expect(asked('connection-check-status')).toHaveLength(3);
});

test.for([
  ['the agent had answered while nobody looked', true, 'Environment check passed.'],
  ['nobody answered', false, 'This check prompt expired'],
] as const)('a hidden window asks nothing; at the end %s', async ([, answered, text]) => {
  const visibility = vi.spyOn(document, 'visibilityState', 'get');
  const { open, press, asked, dialog, answerWith } = await connections();
  await open(1);
  visibility.mockReturnValue('hidden');
  // Mocking the getter notifies nobody, so the event has to be sent by hand before the component
  // can learn that the window is hidden.
  document.dispatchEvent(new Event('visibilitychange'));
  await press('Copy prompt');
  const rows = scriptedAgents()({ runtime: 'codex', action: 'list' }) as object[];
  // In the first case the list alone tells of the success: its rows turn ready while no status
  // request is made. In the second case the scripted computer keeps answering as before.
  answerWith(({ action }) =>
    action === 'list' && answered ? rows.map((row) => ({ ...row, ready: true })) : undefined,
  );
  // Ten minutes go by in one step, long enough for the prompt to expire. The count of 0 shows that
  // no status request slipped out while the window was hidden.
  await vi.advanceTimersByTimeAsync(600_000);
  expect([asked('connection-check-status').length, dialog().includes(text)]).toEqual([0, true]);
  // The spy sits on the document that all tests here share, so the real visibility has to come
  // back.
  visibility.mockRestore();
});

test('a prompt that was left open is still there; one that failed or no longer counts is made anew', async () => {
  const { wrapper, open, press, asked, answerWith, dialog } = await connections();
  await open(1);
  await press('Close Details');
  await open(1);
  // Opened twice but started once: closing the drawer keeps a prompt that can still be used.
  expect(asked('start-connection-check')).toHaveLength(1);
  await press('Copy prompt');
  answerWith(({ action }) =>
    action === 'connection-check-status' ? { status: 'error', error: 'runtime_test_connection_mismatch' } : undefined,
  );
  await vi.advanceTimersByTimeAsync(0);
  expect(dialog()).toContain('came from another connection');
  await press('Close Details');
  await open(1);
  // The error has used up the first check, so this opening asks for a second one.
  expect(asked('start-connection-check')).toHaveLength(2);
  await press('Close Details');
  // Switching off drops the check and switching on does not bring it back, which is why the next
  // opening makes the third request.
  for (const enabled of ['false', 'true']) {
    await wrapper.findAll('[role=switch]')[1]!.trigger('click');
    await flushPromises();
    expect(wrapper.findAll('[role=switch]')[1]!.attributes('aria-checked')).toBe(enabled);
  }
  await open(1);
  expect(asked('start-connection-check')).toHaveLength(3);
});

test('a connection that is deleted takes no other one’s check with it', async () => {
  const { open, press, asked } = await connections();
  await open(1);
  await press('Copy prompt');
  await press('Close Details');
  // Opening the other connection starts a check of its own, the second in this test. Deleting that
  // connection must end only this one.
  await open(0);
  await press('Delete connection');
  await press('Confirm Deletion');
  expect(asked('remove-connection')[0]).toMatchObject({ connectionId: 'codex-1:cli' });
  // With the first row gone, the connection that was at index 1 is now at index 0.
  await open(0);
  const before = asked('connection-check-status').length;
  await vi.advanceTimersByTimeAsync(1500);
  // Still two starts, so the earlier prompt was kept, and its status requests go on after the
  // deletion.
  expect([asked('start-connection-check').length, asked('connection-check-status').length > before]).toEqual([2, true]);
});

/**
 * Types into the drawer's name field and submits its form. The `input` event is needed because
 * setting `value` from code does not fire one, and the flush in between lets the component take
 * over the text before the submit reads it.
 */
async function rename(name: string) {
  const input = document.querySelector<HTMLInputElement>('#connection-name')!;
  input.value = name;
  input.dispatchEvent(new Event('input'));
  await flushPromises();
  input.form!.dispatchEvent(new Event('submit'));
  await flushPromises();
}

test('a command that worked stays done although the status cannot be read', async () => {
  const { wrapper, open, scripted, toasts, asked, dialog } = await connections();
  await open(0);
  // Set after the drawer is open, so only the poll that follows the command fails.
  scripted.answer('status', () => fail('service_timeout'));
  await rename(' Review ');
  // The name is sent with its spaces, as typed; trimming is done only for the row that is shown
  // meanwhile.
  expect(asked('rename')[0]).toMatchObject({ connectionId: 'codex-1:cli', name: ' Review ' });
  expect(toasts.success).toHaveBeenCalledWith('Connection name saved.');
  expect(wrapper.text()).toContain('Review');
  expect(dialog()).not.toContain('timed out');
});

test('reads that hang after a command hold nobody up', async () => {
  const { wrapper, scripted, press, dialog, answerWith } = await connections();
  // Neither promise ever settles. If a command waited for the status or the list, it would stay
  // busy and the steps below would be refused.
  scripted.answer('status', () => new Promise(() => {}));
  answerWith(({ action }) => (action === 'list' ? new Promise(() => {}) : undefined));
  await wrapper.find('[role=switch]').trigger('click');
  await flushPromises();
  // The switch shows its new position from the local change, since no list can have arrived.
  expect(wrapper.find('[role=switch]').attributes('aria-checked')).toBe('false');
  await press('Add connection');
  await press('Next');
  document.querySelector<HTMLElement>('[role=dialog] .primary')!.click();
  await flushPromises();
  expect(dialog()).toContain('The first successful artifact link verifies the connection');
  await press('Back to list');
  expect(dialog()).toBe('');
});

test('nobody hears that a connection of another account has its name', async () => {
  // Holds the resolver of the pending rename, so that the test can let it finish after the account
  // has changed.
  let done = (_: unknown) => {};
  const { open, store, scripted, toasts } = await connections('codex', ({ action }) =>
    action === 'rename' ? new Promise((resolve) => (done = resolve)) : undefined,
  );
  await open(0);
  await rename('Review');
  // The account changes while the rename is under way. Its success then belongs to an earlier
  // login and must not be announced.
  scripted.update({ authorizationRevision: 3 });
  await store.pollStatus();
  done({});
  await flushPromises();
  expect(toasts.success).not.toHaveBeenCalled();
});

test('a switch that failed says so until the user has seen it', async () => {
  const { wrapper, store, press, answerWith } = await connections();
  answerWith(({ action }) => (action === 'toggle-connection' ? fail('connection_operation_in_progress') : undefined));
  await wrapper.find('[role=switch]').trigger('click');
  await flushPromises();
  // New runtime rows cause another read of the list, which succeeds. It may clear the error of a
  // read, but not that of the switch.
  store.state.status.runtimes = [];
  await flushPromises();
  expect(wrapper.text()).toContain('Another connection operation is in progress');
  await press('Retry');
  expect(wrapper.text()).not.toContain('Another connection operation is in progress');
});

test('a connection that nobody has checked yet does not look like trouble', async () => {
  const { wrapper } = await connections('codex', ({ action }) =>
    action === 'list'
      ? ['', 'codex_daemon_timeout'].map((error, id) => ({
          connectionId: `${id}`,
          kind: 'cli',
          name: '',
          enabled: true,
          ready: false,
          error,
        }))
      : undefined,
  );
  expect(wrapper.findAll('.state').map((state) => [state.text(), state.attributes('data-tone')])).toEqual([
    ['Needs check', 'neutral'],
    ['Needs correction', 'warning'],
  ]);
});

test('the wizard leads to the new connection, and to the old one where there is one already', async () => {
  const { press, dialog, asked, wrapper, answerWith } = await connections();
  await press('Add connection');
  const choose = async (index: number) => {
    document.querySelectorAll<HTMLElement>('[role=radio]')[index]!.click();
    await flushPromises();
  };
  await choose(1);
  await press('Next');
  answerWith(({ action }) => (action === 'add' ? fail('runtime_candidate_unavailable') : undefined));
  const confirm = async () => {
    // The same helper confirms the adding and, on the page that follows, starts the check, because
    // it presses the primary button of the last dialog whatever its text is.
    [...document.querySelectorAll<HTMLElement>('[role=dialog] .primary')].at(-1)!.click();
    await flushPromises();
  };
  await confirm();
  expect(dialog()).toContain('This local environment has changed');
  answerWith(() => undefined);
  // After a failure the wizard can be walked back and forth again without a new start, and the
  // second attempt goes through.
  await press('Back');
  await press('Next');
  await confirm();
  expect(dialog()).toContain('The first successful artifact link verifies the connection');
  expect(wrapper.text()).toContain('3 connections');
  await confirm();
  expect(asked('start-connection-check').at(-1)).toMatchObject({ connectionId: 'codex-2:review' });
  await press('Close Details');

  await press('Add connection');
  await choose(2);
  await press('Next');
  await confirm();
  // This candidate is connected already, so one confirmation is enough: the wizard skips its last
  // page and the drawer opens on the old connection.
  expect(asked('start-connection-check').at(-1)).toMatchObject({ connectionId: 'codex-1:cli' });
});

test('a connection that had to be added again can be checked at once', async () => {
  const error = 'runtime_connection_setup_required';
  const row = { connectionId: 'c:cli', kind: 'cli', name: '', enabled: true, ready: false, error };
  const { open, press, asked, dialog, answerWith } = await connections('claude-code', ({ action }) => {
    if (action === 'list') return [row];
    return action === 'scan' ? [{ id: 'here', kind: 'cli', version: '2.1.358', installed: true }] : undefined;
  });
  await open(0);
  expect(dialog()).toContain('Use “Add connection” to choose this local environment again.');
  await press('Close Details');
  await press('Add connection');
  // The row's error blocks the check until the connection is added again. From here the list never
  // answers, so only the local change to the row can clear that error.
  await press('Next');
  // The next list takes its time.
  answerWith(({ action }) => (action === 'add' ? { connectionId: 'c:cli', existing: true } : new Promise(() => {})));
  await press('Open existing connection');
  // One request in all: the first opening made none, the second one did.
  expect(asked('start-connection-check')).toHaveLength(1);
});

test('a scan that was closed brings nothing back', async () => {
  let found = (_: unknown) => {};
  const { press, dialog } = await connections('codex', ({ action }) =>
    action === 'scan' ? new Promise((resolve) => (found = resolve)) : undefined,
  );
  await press('Add connection');
  await press('Cancel');
  // The answer arrives after the wizard was closed and must neither open it again nor show the
  // candidate.
  found([{ id: 'late', kind: 'cli' }]);
  await flushPromises();
  expect(dialog()).toBe('');
});

test('Hermes without its plugin gets the plugin, then a prompt that it knows', async () => {
  const row = { connectionId: 'h:cli', kind: 'cli', name: '', enabled: true, ready: false, error: '', profile: 'work' };
  let installed = false;
  const { open, press, dialog } = await connections('hermes', ({ action }) => {
    if (action === 'list') return [row];
    if (action === 'repair-connection') installed = true;
    // Starting fails until the repair has been requested. The repair itself returns nothing here
    // and so falls through to the scripted computer.
    return action === 'start-connection-check' && !installed ? fail('hermes_connection_check_not_loaded') : undefined;
  });
  await open(0);
  expect(dialog()).not.toContain('Generate new prompt');
  await press('Install Hermes plugin');
  const prompt = document.querySelector('textarea')!.value;
  // The prompt has to match to the letter, with a request id of 24 hexadecimal digits in place of
  // the placeholder.
  expect(prompt).toMatch(/^Check this conversation's Tavirn connection\.\nTavirn check: [0-9a-f]{24}$/);
  expect(dialog()).toContain('in the work profile');
});

test('a plugin that OpenClaw has not loaded yet starts no check', async () => {
  const { open, press, dialog, asked } = await connections('openclaw', ({ action }) => {
    if (action === 'start-connection-check') return fail('openclaw_connection_binding_stale');
    return action === 'repair-connection'
      ? { reloadRequired: true, reloadIssue: 'openclaw_plugin_reload_busy' }
      : undefined;
  });
  await open(0);
  await press('Fix integration');
  // The single request is the one made on opening. As a reload is still due, the repair must not
  // start another, and the dialog gives the specific reason that came with the answer.
  expect(asked('start-connection-check')).toHaveLength(1);
  expect(dialog()).toContain('OpenClaw is working on something');
});

test.for(['openclaw', 'codex'])(
  'of %s nothing is read while a plugin is installed, and all once it is',
  async (runtime) => {
    const { wrapper, store, scripted, asked, answerWith } = await connections(runtime, ({ action }) =>
      action === 'list' ? fail('connection_operation_in_progress') : undefined,
    );
    // It had begun before the status said so.
    expect(wrapper.text()).toContain('Retry');
    const operation = { kind: 'install', stage: 'saving', binding: '', startedAt: 0, stageStartedAt: 0 } as const;
    // Reports one step of the installation, polls, and returns how often the list was requested so
    // far and whether a retry is offered.
    const goesOn = async (revision: number, running: boolean) => {
      scripted.update({ integrationOperation: { ...operation, revision, running } });
      await store.pollStatus();
      await flushPromises();
      return [asked('list').length, wrapper.text().includes('Retry')];
    };
    // The one request dates from mounting. The first report clears its error, and further reports
    // add no read while the installation runs.
    expect(await goesOn(1, true)).toEqual([1, false]);
    expect(await goesOn(2, true)).toEqual([1, false]);
    answerWith(() => undefined);
    // The end of the installation causes exactly one more read, which now succeeds and fills the
    // list.
    expect(await goesOn(3, false)).toEqual([2, false]);
    expect(wrapper.find('[data-row]').exists()).toBe(true);
  },
);

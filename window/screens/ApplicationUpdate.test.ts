import { flushPromises } from '@vue/test-utils';
import { expect, test, vi } from 'vitest';
import type { UpdateState } from '../../app/lib/contracts/desktop/updates.js';
import { mounted } from '../../test/support/window/mounted.js';
import ApplicationUpdate from './ApplicationUpdate.vue';
import UpdateDialog from './updates/UpdateDialog.vue';

const offer: UpdateState = {
  state: 'available',
  manual: false,
  message: '发现新版本，可下载并更新。',
  version: '0.2.0',
};

async function opened(update: Partial<UpdateState>) {
  const window = await mounted(UpdateDialog);
  Object.assign(window.store.state, { applicationUpdate: { ...offer, ...update }, applicationUpdateOpen: true });
  await flushPromises();
  return { ...window, dialog: document.querySelector('[role=dialog]')! };
}

test('reads the record only while an update matters', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const { store, asked } = await mounted(ApplicationUpdate);
    vi.advanceTimersByTime(10_000);
    expect(asked('update')).toHaveLength(0);
    store.state.status.updateAvailable = true;
    await flushPromises();
    expect(asked('update')).toHaveLength(1);
    vi.advanceTimersByTime(1500);
    expect(asked('update')).toHaveLength(2);
    store.state.status.updateAvailable = false;
    await flushPromises();
    vi.advanceTimersByTime(10_000);
    expect(asked('update')).toHaveLength(2);
  } finally {
    vi.useRealTimers();
  }
});

test.each<[string, Partial<UpdateState>, string[]]>([
  ['without their marks', { notesEn: '- One\n\n * Two - three ', notes: '一' }, ['One', 'Two - three']],
  ['not in a language the user did not choose', { notes: '更快' }, []],
  ['in English where there is only that', { notes: 'Faster' }, ['Faster']],
])('shows the notes %s', async (_, update, lines) => {
  const { dialog } = await opened(update);
  expect([...dialog.querySelectorAll('li')].map((line) => line.textContent)).toEqual(lines);
  expect(dialog.textContent.includes('unavailable in English')).toBe(!lines.length);
});

test.each<[Partial<UpdateState>, string, boolean]>([
  [{}, 'Download and Update', true],
  [{ state: 'downloading', progress: 140 }, '100% downloaded', false],
  [{ state: 'downloaded' }, 'Install and restart', true],
  [{ state: 'idle', manual: true }, 'Download and Update', false],
])('%j offers "%s", possible: %s', async (update, label, possible) => {
  const { button } = await opened(update);
  expect(button(label).disabled).toBe(!possible);
});

test('an installation that failed is told, and can be tried again', async () => {
  const { dialog, button, asked } = await opened({
    state: 'downloaded',
    message: '更新未完成，请重试。',
    failed: true,
  });
  expect(dialog.querySelector('[role=alert]')?.textContent).toBe('The update is incomplete; please try again.');
  expect(dialog.textContent).not.toContain('Download complete');
  button('Install and restart').click();
  expect(asked('update')).toEqual([[{ action: 'install' }]]);
});

test('after a failure it looks again, and downloads only what is still offered', async () => {
  const { button, scripted, asked } = await opened({ state: 'error', message: '更新未完成，请重试。', failed: true });
  const commands = () => asked('update').map(([input]) => (input as { action: string }).action);
  scripted.answer('update', () => ({ ...offer, state: 'error' }));
  button('Download and Update').click();
  await flushPromises();
  expect(commands()).toEqual(['check']);
  scripted.answer('update', () => offer);
  button('Download and Update').click();
  await flushPromises();
  expect(commands()).toEqual(['check', 'check', 'download']);
});

import { flushPromises } from '@vue/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ConnectionsState } from '../../../../app/lib/contracts/sources/connections-state.js';
import type { CloudProvider, ReceivingScope } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import { buttonNamed, mounted } from '../../../../test/support/window/mounted.js';
import { scriptedClouds } from '../../../../test/support/window/scripted/cloud-data.js';
import { fail } from '../../../../test/support/window/scripted/main-process.js';
import type { CloudConnections } from '../../../../service/connections/cloud.js';
import ConnectionsView from '../ConnectionsView.vue';

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));
afterEach(() => vi.useRealTimers());

type Handler = (operation: string, data: any) => unknown;

/** A platform's page. `service` answers instead of the scripted service where it gives something. */
async function opened(provider: CloudProvider, connections: CloudConnections = {}) {
  const snapshot: ConnectionsState = { connections };
  const clouds = scriptedClouds(snapshot);
  let service: Handler = () => undefined;
  const page = await mounted(ConnectionsView, {
    prepare({ store, scripted }) {
      scripted.answer('api', async (path: string, data: any) => {
        const operation = path === '/api/v1/state' ? 'state' : path.split('/').at(-1)!;
        const answer = await service(operation, data);
        if (answer !== undefined) return answer;
        return operation === 'state' ? { connections: clouds.settled() } : (clouds.api(path, data) ?? {});
      });
      scripted.answer('openURL', clouds.opened);
      store.state.page = 'platforms';
      store.state.connection = provider;
      store.state.snapshot = { connections: clouds.settled() };
    },
  });
  const requests = (): [string, any][] =>
    page.asked('api').flatMap(([path, data]) => {
      const [, operation] = /\/desktop\/\w+\/(\w+)$/.exec(path as string) ?? [];
      return operation ? [[operation, data]] : [];
    });
  return {
    ...page,
    connections,
    answerWith: (next: Handler) => void (service = next),
    asked: (operation: string) => requests().flatMap(([name, data]) => (name === operation ? [data] : [])),
    async press(name: string) {
      buttonNamed(name).click();
      await flushPromises();
    },
    async comeBack() {
      window.dispatchEvent(new Event('focus'));
      await vi.advanceTimersByTimeAsync(100);
      await flushPromises();
    },
    async add(url: string) {
      await page.wrapper.get('input[type=url]').setValue(url);
      await page.wrapper.get('form').trigger('submit');
      await flushPromises();
    },
    text: () => document.body.textContent,
  };
}

const connected = { connected: true, enabled: true, comments: true };
const scope = (id: string, more: Partial<ReceivingScope> = {}): ReceivingScope => ({
  id,
  name: id,
  state: 'live',
  ...more,
});

test('coming back asks once how the page in the browser ended', async () => {
  const { press, comeBack, asked, text, answerWith } = await opened('linear');
  answerWith((operation) => (operation === 'operation' ? { status: 'pending' } : undefined));
  await press('Connect');
  await comeBack();
  expect(asked('operation')).toEqual([{ id: '1' }]);
  expect(text()).toContain('Approve access in your browser.');
  answerWith(() => undefined);
  await comeBack();
  expect(text()).toContain('Reauthorize');
  expect(text()).toContain('Garden · GRD');
});

test('a press while the page looks by itself is heard', async () => {
  const { press, comeBack, asked, scripted, text } = await opened('linear');
  await press('Connect');
  const look = scripted.hold('linear/operation');
  await comeBack();
  await press('Reauthorize');
  expect([look.asked, asked('authorize')]).toEqual([true, [{}]]);
  look.release();
  await flushPromises();
  // It had gone well, so that nothing is left to authorize.
  expect(asked('authorize')).toHaveLength(1);
  expect(text()).toContain('Disconnect');
});

test('a new authorization first ends the one that waits, unless that went well meanwhile', async () => {
  const { press, asked, scripted } = await opened('linear');
  await press('Connect');
  await press('Reauthorize');
  expect(asked('operation')).toEqual([{ id: '1', cancel: true }]);
  expect(asked('authorize')).toHaveLength(1);
  expect(scripted.calls.filter(([name]) => name === 'openURL')).toHaveLength(1);
});

test('without a browser nothing waits', async () => {
  const { press, scripted, asked, toasts, button } = await opened('gmail');
  scripted.answer('openURL', () => fail('browser_unavailable'));
  await press('Connect');
  expect(asked('operation')).toEqual([{ id: '1', cancel: true }]);
  expect(toasts.error).toHaveBeenCalledOnce();
  expect(button('Connect').disabled).toBe(false);
});

test('what was added stands, also if nothing can be read afterwards', async () => {
  const { add, answerWith, toasts, wrapper, text } = await opened('websub');
  answerWith((operation) => (operation === 'add' ? undefined : fail('network_unavailable')));
  await add('https://example.com/feed');
  expect(toasts.error).not.toHaveBeenCalled();
  expect(wrapper.get<HTMLInputElement>('input').element.value).toBe('');
  expect(text()).toContain('Connection status refresh failed');
});

test('a failure is told of until the same link is added again', async () => {
  const { add, answerWith, scripted, wrapper } = await opened('frameio', { frameio: connected });
  const failure = () => wrapper.find('form [role=alert]').exists();
  answerWith((operation) => (operation === 'add' ? fail('network_unavailable') : undefined));
  await add('https://next.frame.io/project/a/view/b');
  expect(failure()).toBe(true);
  scripted.hold('frameio/add', 'network_unavailable');
  await wrapper.get('form').trigger('submit');
  expect(failure()).toBe(false);
});

test('an address without a protocol is refused in the language of the window', async () => {
  const { add, asked, text, wrapper } = await opened('websub');
  await add('example.com/feed');
  expect([asked('add'), text()]).toEqual([[], expect.stringContaining('https://')]);
  await wrapper.get('input').setValue('example.com/feeds');
  expect(wrapper.find('[role=alert]').exists()).toBe(false);
});

test('a website that refuses is told of once, and a press adds it again', async () => {
  const { add, scripted, toasts, text, asked } = await opened('websub');
  const url = 'https://unsteady.example/news';
  await add(url);
  expect(text()).toContain('Setting up…');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(toasts.error).toHaveBeenCalledOnce();
  const [, { description, action }] = toasts.error.mock.lastCall!;
  expect([description, text().includes(description)]).toEqual(['unsteady.example/news', false]);
  const retry = () => {
    const click = new Event('click', { cancelable: true });
    action.onClick(click);
    return { keepsToast: click.defaultPrevented };
  };
  const other = scripted.hold('websub/add');
  await add('https://example.com/feed');
  expect(retry()).toEqual({ keepsToast: true });
  other.release();
  await flushPromises();
  expect(retry()).toEqual({ keepsToast: false });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(toasts.dismiss).toHaveBeenLastCalledWith(`subscription:${url}`);
  expect(asked('add')).toHaveLength(3);
  expect(text()).toContain('Receiving ready');
  expect(toasts.error).toHaveBeenCalledOnce();
});

test('each website is followed for eleven minutes, however long another one hangs', async () => {
  const { add, asked, connections } = await opened('websub');
  const hang = () => connections.websub!.scopes!.forEach((one) => delete one.settles);
  await add('https://example.com/one');
  hang();
  await vi.advanceTimersByTimeAsync(700_000);
  const before = asked('status').length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked('status')).toHaveLength(before);
  await add('https://example.com/two');
  hang();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked('status').length).toBeGreaterThan(before + 10);
});

test.for(['before', 'after'])(
  'a team of Linear whose page is left %s the answer soon shows as connected',
  async (left) => {
    const { wrapper, press, scripted } = await opened('linear', { linear: { ...connected } });
    const card = () => wrapper.get('[data-integration=linear]').text();
    const adding = scripted.hold('linear/add');
    await wrapper.get('[role=checkbox]').trigger('click');
    if (left === 'after') adding.release();
    await flushPromises();
    await press('Back to integrations');
    adding.release();
    await flushPromises();
    expect(card()).toContain('Setup incomplete');
    await vi.advanceTimersByTimeAsync(10_000);
    expect(card()).toContain('Connected');
  },
);

test('another workspace takes the place of everything before it', async () => {
  const scopes = [scope('one'), scope('going', { state: 'removing' }), scope('two')];
  const { answerWith, asked, press, text, wrapper } = await opened('bitbucket', {
    bitbucket: { ...connected, scopes },
  });
  answerWith((operation, { id } = {} as any) =>
    operation === 'remove' && id === 'two' ? fail('platform_unavailable') : undefined,
  );
  wrapper.getComponent({ name: 'SelectField' }).vm.$emit('update:modelValue', 'greenhouse');
  await flushPromises();
  const removed = () => asked('remove').map(({ id }) => id);
  const added = { workspace_id: 'greenhouse' };
  expect([asked('add'), removed()]).toEqual([[added], ['one', 'two']]);
  expect(text()).toContain('The selected workspace is active.');
  answerWith(() => undefined);
  await press('Retry');
  expect([asked('add'), removed()]).toEqual([
    [added, added],
    ['one', 'two', 'two'],
  ]);
  expect(text()).not.toContain('The selected workspace is active.');
});

test('a workspace that the service still sets up is shown as chosen', async () => {
  const coming = scope('new', { state: 'creating', whole_workspace: true, workspace_id: 'greenhouse' });
  const { text, wrapper } = await opened('bitbucket', { bitbucket: { ...connected, scopes: [coming] } });
  expect(wrapper.getComponent({ name: 'SelectField' }).props('modelValue')).toBe('greenhouse');
  expect(text()).toContain('Setting up workspace receiving');
});

test('a workspace stays chosen when the list ends before it', async () => {
  const frameio = { ...connected, project_selection: true, scopes: [] };
  const { answerWith, press, asked, wrapper, text } = await opened('frameio', { frameio });
  const [workspaces, projects] = wrapper.findAllComponents({ name: 'SelectField' });
  const choose = async (field: typeof workspaces, value: string) => {
    field!.vm.$emit('update:modelValue', value);
    await flushPromises();
  };
  await press('More workspaces');
  await choose(workspaces, 'organisation-1:workspace-2');
  answerWith((operation, data) =>
    operation === 'selections' && data.cursor ? fail('network_unavailable') : undefined,
  );
  await press('More workspaces');
  await press('Retry');
  expect(text()).toContain('Trailers');
  await choose(projects, projects!.props('options')[1].value);
  await press('Add');
  expect(asked('add')).toMatchObject([{ account_id: 'organisation-1', workspace_id: 'workspace-2' }]);
  expect(text()).toContain('Open day');
});

test('a chosen file is listed, and one whose comments did not start says so', async () => {
  const { press, comeBack, answerWith, text, toasts, asked } = await opened('google', { google: { ...connected } });
  await press('Select file');
  expect(asked('picker')).toEqual([{ receive: true }]);
  answerWith((operation) =>
    operation === 'operation' ? { status: 'selected', selection: { subscription: 'restore_required' } } : undefined,
  );
  await comeBack();
  expect(toasts.error.mock.lastCall![0]).toContain('Select the file again');
  expect(text()).toContain('Planting plan');
});

test('what arrives after another login belongs to nobody', async () => {
  const { press, answerWith, scripted, store, toasts } = await opened('linear', {
    linear: { ...connected, scopes: [] },
  });
  let answer = () => {};
  answerWith((operation) =>
    operation === 'settings'
      ? new Promise((_, refuse) => (answer = () => refuse(new Error('platform_unavailable'))))
      : undefined,
  );
  await press('Comment feedback');
  scripted.update({ authorizationRevision: 9 });
  await store.pollStatus();
  answer();
  await flushPromises();
  expect(toasts.error).not.toHaveBeenCalled();
});

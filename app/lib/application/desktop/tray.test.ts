import { expect, test } from 'vitest';
import type { TrayItem } from '../../../shell/shell.js';
import english from '../../../locales/en.json' with { type: 'json' };
import { translate } from '../../../locales/translation.js';
import type { ProfileView } from '../../contracts/profile.js';
import { createReceiverHealth } from '../../domain/reception/receiver-health.js';
import { createTray } from './tray.js';

const health = createReceiverHealth(Date.now);
health.observe({ module: 'service', status: 'healthy' });

const idle = {
  bridge: null as unknown,
  bridgeBusy: false,
  starting: null as unknown,
  startAhead: false,
  startupRecovery: null as { error: string; attempt: number; nextRetryAt: number } | null,
  stopping: false,
  receivingFailure: null,
  runtimeError: '',
  reconnecting: false,
  pushEnabled: false,
  pushState: 'disabled' as const,
  pushHealth: {},
  receiveEstablished: true,
  stoppedByUser: false,
  health: health.snapshot,
};

function setUp(locale = 'zh-CN') {
  const state = { maintenance: false, quitRequested: false, connected: true, paused: false };
  const shown = { tooltip: '', menu: [] as (TrayItem | 'separator')[] };
  const calls: unknown[] = [];
  const receiver = {
    ...idle,
    start: async (): Promise<unknown> => calls.push('start'),
    stop: async (): Promise<unknown> => calls.push('stop'),
    reportError: (code: string) => calls.push(`error ${code}`),
  };
  const tray = createTray({
    shell: {
      app: { packaged: false, applicationFolder: '/app', quit: () => calls.push('quit') } as never,
      createTray: () => ({
        destroyed: false,
        setTooltip: (text) => (shown.tooltip = text),
        setMenu: (items) => (shown.menu = items),
        onClick: () => () => {},
        destroy() {},
      }),
    },
    platform: 'linux',
    account: {
      get profile() {
        return { paused: state.paused } as ProfileView;
      },
    },
    loginSession: {
      get state() {
        return { connected: state.connected, rejected: false, revision: 1 };
      },
    },
    receiver,
    maintenanceActive: () => state.maintenance,
    quitRequested: () => state.quitRequested,
    nativeText: (text) => translate(text, english, locale),
    showWindow: () => calls.push('show'),
    log: async (...line) => void calls.push(line),
  });
  tray.open();
  const item = (index: number) => shown.menu[index] as TrayItem;
  return { tray, state, receiver, shown, item, calls };
}

const retry = { error: 'service_timeout', attempt: 1, nextRetryAt: 0 };

test.each([
  [{}, {}, '未启用接收', '开始接收', true],
  [{ stoppedByUser: true }, {}, '接收已停止', '开始接收', true],
  [{ starting: {} }, {}, '正在连接', '停止自动接收', true],
  [{ startAhead: true }, {}, '正在连接', '停止自动接收', true],
  [{ startupRecovery: retry }, {}, '正在重连', '停止自动接收', true],
  [{ startupRecovery: retry }, { connected: false }, '正在重连', '停止自动接收', false],
  [{ startupRecovery: retry }, { paused: true }, '正在重连', '开始接收', true],
  [{ bridge: {} }, {}, '正在接收', '停止自动接收', true],
  [{ bridge: {}, receiveEstablished: false }, {}, '正在连接', '停止自动接收', true],
  [{ bridge: {}, stopping: true, reconnecting: true }, {}, '正在停止', '正在完成当前投递…', false],
  [{ bridge: {} }, { maintenance: true }, '维护中', '服务维护中', false],
  [{ bridge: {} }, { maintenance: true, quitRequested: true }, '正在退出', '服务维护中', false],
])('receiver %j in %j shows %j and offers %j', (receiving, situation, tooltip, label, enabled) => {
  const { tray, state, receiver, shown, item } = setUp();
  Object.assign(receiver, receiving);
  Object.assign(state, situation);
  tray.update();
  expect(shown.tooltip).toBe(`Tavirn · ${tooltip}`);
  expect([item(1).label, item(1).enabled]).toEqual([label, enabled]);
});

test('the menu speaks the display language and acts', async () => {
  const { tray, state, receiver, shown, item, calls } = setUp('en');
  expect(shown.menu.map((entry) => (entry === 'separator' ? '-' : entry.label))).toEqual([
    'Open Tavirn',
    'Start receiving',
    '-',
    'Exit Tavirn',
  ]);
  const [start, quit] = [item(1), item(3)];
  receiver.start = () => Promise.reject(new Error('available_agent_required'));
  start.chosen();
  quit.chosen();
  const failure = ['runtime', 'available_agent_required', { error: 'available_agent_required' }];
  await expect.poll(() => calls).toEqual(['quit', 'error available_agent_required', failure]);

  receiver.bridge = {};
  tray.update();
  item(1).chosen();
  state.maintenance = true;
  item(1).chosen();
  expect(calls.slice(3)).toEqual(['stop']);
});

import type { Shell, ShellTray } from '../../../shell/shell.js';
import type { AccountService, LoginSession } from '../../contracts/account.js';
import { codeOf } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { receptionReady } from '../../domain/reception/reception-state.js';
import { isStarting, type ReceiverState } from '../reception/receiver/receiver-status.js';
import { trayIcon } from './images.js';

interface Dependencies {
  shell: Pick<Shell, 'app' | 'createTray'>;
  platform: NodeJS.Platform;
  account: Pick<AccountService, 'profile'>;
  loginSession: Pick<LoginSession, 'state'>;
  receiver: ReceiverState & {
    start(): Promise<unknown>;
    /** As the user's own stop. */
    stop(): Promise<unknown>;
    reportError(code: string): void;
  };
  maintenanceActive: () => boolean;
  quitRequested: () => boolean;
  /** Into the display language. */
  nativeText: (text: string) => string;
  showWindow: () => void;
  log: Log;
}

export interface Tray {
  /** False before `open`, and again once the icon is gone. */
  live(): boolean;
  open(): void;
  /** Draws what it shows anew. */
  update(): void;
  close(): void;
}

/** The icon that tells how receiving goes, and its small menu. */
export function createTray(deps: Dependencies): Tray {
  const { account, receiver, maintenanceActive, quitRequested, nativeText } = deps;
  let tray: ShellTray | undefined;

  const live = () => tray !== undefined && !tray.destroyed;

  const isReady = () =>
    receptionReady({
      running: Boolean(receiver.bridge),
      paused: account.profile?.paused,
      stopping: receiver.stopping,
      starting: isStarting(receiver),
      quitting: quitRequested(),
      receivingFailure: receiver.receivingFailure,
      runtimeError: receiver.runtimeError,
      reconnecting: receiver.reconnecting,
      pushState: receiver.pushEnabled ? receiver.pushState : 'disabled',
      receiveEstablished: receiver.receiveEstablished,
      receiverHealth: receiver.health(),
    });

  const state = () => {
    if (quitRequested()) return '正在退出';
    if (maintenanceActive()) return '维护中';
    if (receiver.stopping) return '正在停止';
    if (isReady()) return '正在接收';
    if (receiver.reconnecting || receiver.startupRecovery) return '正在重连';
    if (receiver.bridge || isStarting(receiver)) return '正在连接';
    return receiver.stoppedByUser ? '接收已停止' : '未启用接收';
  };

  const receivingRequested = () =>
    !account.profile?.paused && Boolean(receiver.bridge || isStarting(receiver) || receiver.startupRecovery);

  const switchReceiving = async (on: boolean) => {
    if (maintenanceActive()) return;
    try {
      await (on ? receiver.start() : receiver.stop());
    } catch (error) {
      const code = codeOf(error);
      receiver.reportError(code);
      void deps.log('runtime', code, { error: code });
    }
  };

  const receiveItem = () => {
    const requested = receivingRequested();
    const label = () => {
      if (maintenanceActive()) return '服务维护中';
      if (receiver.stopping) return '正在完成当前投递…';
      return requested ? '停止自动接收' : '开始接收';
    };
    const held = maintenanceActive() || receiver.stopping || quitRequested();
    return {
      label: nativeText(label()),
      enabled: !held && deps.loginSession.state.connected,
      chosen: () => void switchReceiving(!requested),
    };
  };

  const update = () => {
    if (!tray || !live()) return;
    tray.setTooltip(`Tavirn · ${nativeText(state())}`);
    tray.setMenu([
      { label: nativeText('打开 Tavirn'), enabled: true, chosen: deps.showWindow },
      receiveItem(),
      'separator',
      {
        label: nativeText(quitRequested() ? '正在退出…' : '退出 Tavirn'),
        enabled: !quitRequested(),
        chosen: () => deps.shell.app.quit(),
      },
    ]);
  };

  return {
    live,
    open() {
      tray = deps.shell.createTray(trayIcon(deps.shell.app, deps.platform));
      tray.onClick(deps.showWindow);
      update();
    },
    update,
    close: () => tray?.destroy(),
  };
}

import type { ReleaseNotes, ShellUpdater, UpdaterEvent } from '../../../shell/shell.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { UpdateState } from '../../contracts/desktop/updates.js';

export interface UpdateControllerDependencies {
  auto: ShellUpdater;
  /** Brings all work to a safe end before the install. */
  drain: () => Promise<unknown>;
  onInstallFailure: () => void;
  changed: () => void;
  log: Log;
}

const offered: readonly UpdateState['state'][] = ['available', 'downloading', 'downloaded', 'waiting', 'installing'];

/** The way of one update from the check to the install. The updater's failures end in its state, never at the caller. */
export function createUpdateController({ auto, drain, onInstallFailure, changed, log }: UpdateControllerDependencies) {
  let current: UpdateState = { state: 'idle', manual: false, message: '自动检查更新，可选择下载并更新。' };
  let checking: Promise<void> | null = null;
  let downloading = false;
  let installing = false;
  let installRequested = false;

  auto.downloadByItself = false;
  auto.installAtQuit = false;
  auto.on(follow);

  function show(next: UpdateState, failed = false) {
    current = { ...next, failed };
    quietly(changed);
  }

  function follow(event: UpdaterEvent) {
    switch (event.type) {
      case 'checking':
        return show({ ...current, state: 'checking', message: '正在检查更新…' });
      case 'available':
        return show({
          state: 'available',
          manual: false,
          message: '发现新版本，可下载并更新。',
          version: event.version,
          notes: plainNotes(event.releaseNotes),
          notesEn: plainNotes(event.releaseNotesEn),
        });
      case 'none':
        return show({ state: 'idle', manual: false, message: '当前版本已是最新。' });
      case 'progress':
        return show({ ...current, state: 'downloading', message: '正在下载更新…', progress: event.percent });
      case 'downloaded':
        downloading = false;
        show({ ...current, state: 'downloaded', message: '更新已下载，可等待当前工作结束后安装。' });
        if (installRequested) void install();
        return;
      case 'error':
        return fail(event.error);
    }
  }

  function fail(reason: unknown) {
    const wasInstalling = installing;
    installing = false;
    installRequested = false;
    downloading = false;
    if (wasInstalling) quietly(onInstallFailure);
    show({ ...current, state: wasInstalling ? 'downloaded' : 'error', message: '更新未完成，请重试。' }, true);
    void log('update', '更新未完成', { error: 'application_update_failed', reason: codeOf(reason) });
  }

  // The updater may report one failure twice: as an event and by rejecting.
  async function check() {
    try {
      await auto.check();
    } catch (error) {
      if (current.state !== 'error') fail(error);
    }
  }

  async function download() {
    downloading = true;
    show({ ...current, state: 'downloading', message: '正在下载更新…' });
    try {
      await auto.download();
    } catch (error) {
      if (downloading) fail(error);
    }
  }

  async function install() {
    if (installing) return;
    installing = true;
    show({ ...current, state: 'waiting', message: '正在等待当前工作安全结束…' });
    try {
      await drain();
      // The updater failed meanwhile, so what the drain has closed must open again.
      if (!installing) return quietly(onInstallFailure);
      show({ ...current, state: 'installing', message: '正在安装，即将重新打开应用…' });
      auto.installAndReopen();
    } catch (error) {
      if (installing) fail(error);
    }
  }

  async function fetchUpdate(thenInstall: boolean) {
    if (installing) return;
    if (thenInstall) installRequested = true;
    if (thenInstall && current.state === 'downloaded') return install();
    if (downloading) return;
    if (current.state !== 'available') {
      installRequested = false;
      throw new Failure('update_not_available');
    }
    void download();
  }

  async function act(action: unknown) {
    switch (action) {
      case 'status':
        return;
      case 'check':
        if (!downloading && !installing && current.state !== 'downloaded') {
          await (checking ??= check().finally(() => (checking = null)));
        }
        return;
      case 'download':
        return fetchUpdate(false);
      case 'apply':
        return fetchUpdate(true);
      case 'install':
        if (installing) return;
        if (current.state !== 'downloaded') throw new Failure('update_not_downloaded');
        return install();
      default:
        throw new Failure('invalid_update_action');
    }
  }

  return {
    status: (): UpdateState => ({ ...current }),
    available: () => offered.includes(current.state),
    async command({ action = 'status' }: { action?: unknown } = {}): Promise<UpdateState> {
      await act(action);
      return { ...current };
    },
  };
}

export type UpdateController = ReturnType<typeof createUpdateController>;

function plainNotes(notes: ReleaseNotes | undefined): string {
  const text = Array.isArray(notes) ? notes.map(({ note }) => note ?? '').join('\n') : notes;
  return typeof text === 'string' ? text.replace(/<[^>]*>/g, '').trim() : '';
}

function quietly(task: () => void) {
  try {
    task();
  } catch {
    // Neither caller can do anything about it, and the update goes on.
  }
}

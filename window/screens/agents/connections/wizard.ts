/*
 * Holds the state of the wizard that adds a connection, and the texts that go with it. wizardStep
 * takes the present state and an event and returns the next state without changing the old one. It
 * starts no scan or installation itself: the caller does that work and reports it with found,
 * adding, added or failed. confirmText and addingText choose their words from the flags of the
 * candidate.
 */
import type { FoundConnection as Candidate } from '../../../../app/lib/contracts/runtimes/connections.js';

export type Step = 'closed' | 'scanning' | 'select' | 'confirm' | 'added';

export interface Wizard {
  step: Step;
  candidates: readonly Candidate[];
  selected: string;
  /** What the running "add" does. */
  progress: string;
  error: string;
  /** The new connection. */
  added: string;
}

export type WizardEvent =
  | { type: 'scan' | 'next' | 'back' | 'close' }
  | { type: 'found'; candidates: readonly Candidate[] }
  | { type: 'select'; id: string }
  | { type: 'adding'; progress: string }
  | { type: 'added'; connection: string }
  | { type: 'failed'; error: string };

export const closedWizard: Wizard = {
  step: 'closed',
  candidates: [],
  selected: '',
  progress: '',
  error: '',
  added: '',
};

export function wizardStep(state: Wizard, event: WizardEvent): Wizard {
  switch (event.type) {
    case 'scan':
      // Everything is reset but the selection, so that found can choose the same candidate again
      // after a new scan.
      return { ...closedWizard, step: 'scanning', selected: state.selected };
    case 'found': {
      const { candidates } = event;
      // An earlier selection survives if it was found again. With "b" selected and only "a" and
      // "c" found, "a" is taken; with nothing found the selection is empty, and next then does
      // nothing.
      const chosen = selectedCandidate({ ...state, candidates }) ?? candidates[0];
      return { ...state, step: 'select', candidates, selected: chosen?.id ?? '' };
    }
    case 'select':
      return { ...state, selected: event.id };
    case 'next':
      return state.selected ? { ...state, step: 'confirm', error: '' } : state;
    case 'back':
      return { ...state, step: 'select', error: '' };
    case 'adding':
      return { ...state, progress: event.progress, error: '' };
    case 'added':
      return { ...state, step: 'added', progress: '', added: event.connection };
    case 'failed':
      // A failed scan leads on to the selection, where its error stands beside an empty list.
      // Other failures leave the user on the step where they happened.
      return { ...state, step: state.step === 'scanning' ? 'select' : state.step, progress: '', error: event.error };
    case 'close':
      return closedWizard;
  }
}

export const selectedCandidate = ({ candidates, selected }: Wizard) => candidates.find(({ id }) => id === selected);

/** What has to be known before the user confirms. */
export function confirmText(runtime: string, { kind, installed, refreshRequired, launchRequired }: Candidate): string {
  // Comes first, so the hints below reach only candidates that are new or need a refresh.
  if (installed && !refreshRequired) return '这条连接已添加，可以直接管理。';
  if (launchRequired) return '安装后请使用连接面板中的命令启动本机工作台。';
  if (runtime === 'deepseek-harness' && kind === 'desktop') {
    return '请先完全退出 DeepSeek Harness。添加连接后，再重新打开它。';
  }
  return 'Tavirn 将为选中的环境检查或安装接入插件。完成后请重新打开 Agent。';
}

export function addingText(runtime: string, candidate: Candidate, openClawInstalled: boolean): string {
  const { kind, installed, refreshRequired } = candidate;
  // For openclaw the plugin is installed once for all: a further candidate is merely added if
  // openClawInstalled is true.
  const isNew = !installed && (runtime === 'openclaw' ? !openClawInstalled : false);
  const bringsPlugin = runtime === 'deepseek-harness' && kind === 'desktop' && !installed;
  if (isNew || refreshRequired || bringsPlugin) return '正在安装插件';
  return installed ? '正在打开…' : '正在添加…';
}

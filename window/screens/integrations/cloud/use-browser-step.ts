import { computed, ref, shallowRef } from 'vue';
import { useReturn } from '../../../components/use-return.js';
import type { Store } from '../../../foundation/store.js';
import { localize } from '../../../foundation/translation.js';
import { browserStep, noStep, outcomeOf, type BrowserStepEvent } from './browser-step.js';
import type { CloudPanel } from './cloud-panel.js';

interface Deps {
  panel: CloudPanel;
  store: Pick<Store, 'api' | 'notify'>;
  /** The user has chosen files. */
  chosen(): unknown;
}

/** Leads the user to a page in the browser, and learns how it ended when they come back. */
export function useBrowserStep({ panel: { ask, current, run, look, refresh }, store: { api, notify }, chosen }: Deps) {
  const step = shallowRef(noStep);
  /** How often an authorization ended well: what could be chosen before may have changed. */
  const authorizations = ref(0);
  const send = (event: BrowserStepEvent) => void (step.value = browserStep(step.value, event));

  async function open(waits: 'authorization' | 'files', start: Promise<{ id: string; url: string }>) {
    const { id, url } = await start;
    if (!current()) return;
    send({ type: 'opened', waits, id });
    try {
      await api.openURL(url);
    } catch (error) {
      if (current()) {
        send({ type: 'forgotten' });
        await ask('operation', { id, cancel: true }).catch(() => {});
      }
      throw error;
    }
  }

  function authorize() {
    const before = authorizations.value;
    return run('authorize', async () => {
      // The page was still looking when the button was pressed, and all had gone well.
      if (authorizations.value !== before) return;
      const { waits, id } = step.value;
      const earlier = waits === 'authorization' && (await ask('operation', { id, cancel: true }));
      if (!current()) return;
      send({ type: 'forgotten' });
      if (earlier && earlier.status === 'connected') {
        authorizations.value += 1;
        await refresh();
      } else {
        await open('authorization', ask('authorize'));
      }
    });
  }

  async function check({ asked = false, cancel = false } = {}) {
    const { waits, id } = step.value;
    if (waits) {
      const answer = await ask('operation', cancel ? { id, cancel } : { id });
      if (!current()) return;
      // Whoever cancels doesn't have to hear that it has come to nothing.
      const givenUp = cancel && !['connected', 'selected', 'pending'].includes(answer.status);
      send(givenUp ? { type: 'forgotten' } : { type: 'answered', status: answer.status, asked });
      const outcome = givenUp ? undefined : outcomeOf(answer);
      if (outcome) notify[outcome.tone](localize(outcome.text));
      if (waits === 'files') return void (answer.status === 'selected' && chosen());
      if (answer.status === 'pending') return;
      if (answer.status === 'connected') authorizations.value += 1;
    }
    await refresh();
  }

  useReturn(() => step.value.waits && look(check));

  return {
    step,
    authorizations,
    waits: computed(() => step.value.waits),
    authorize,
    chooseFiles: (body: object) => run('files', () => open('files', ask('picker', body))),
    check: () => run('check', () => check({ asked: true })),
    cancel: () => run('check', () => check({ cancel: true })),
    forget: () => send({ type: 'forgotten' }),
  };
}

export type BrowserStepControl = ReturnType<typeof useBrowserStep>;

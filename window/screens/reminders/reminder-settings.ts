import { computed, onUnmounted, ref, shallowRef, watch } from 'vue';
import type { ReminderInput, ReminderPolicy, ReminderStatus } from '../../../app/lib/contracts/reception/reminders.js';
import { larkProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import { errorCode, errorText } from '../../foundation/errors.js';
import { showAbove } from '../../foundation/keep-place.js';
import type { Store } from '../../foundation/store.js';
import { fillTranslated, localize } from '../../foundation/translation.js';
import type { ShownTarget, TargetDraft } from './target-draft.js';

type Choices = Required<Pick<ReminderPolicy, 'scope' | 'template'>>;
type Work = 'load' | 'off' | 'save' | 'test' | 'remove';

/** The code in a failure that says the app may not write messages. */
const permissionCode = (text: string) => /(feishu|lark)_(message_permission_\d+|api_230027)/.exec(text)?.[0];

/** The reminders of this computer. One piece of work at a time; what comes meanwhile is ignored. */
export function useReminderSettings({ api, state, generation, notify }: Store) {
  const status = shallowRef<ReminderStatus | null>(null);
  const error = ref('');
  const work = ref<Work | ''>('');
  /** Switched on, but not saved yet. */
  const enabling = ref(false);
  /** What the user has changed. It outlives whatever is read. */
  const edited = ref<Partial<Choices>>({});
  const form = shallowRef<{ target?: ShownTarget; key: number } | null>(null);
  const draft = shallowRef<TargetDraft | null>(null);
  const failedTest = shallowRef<{ id: string; code: string } | null>(null);
  let forms = 0;
  let ended = false;
  onUnmounted(() => (ended = true));

  const targets = computed(() => status.value?.targets ?? []);
  const hasSeveral = computed(() => targets.value.length > 1);
  const isOn = computed(() => Boolean(status.value?.enabled) || enabling.value);
  const choices = computed((): Choices => {
    const { scope = 'record', template = 'detail' } = status.value ?? {};
    return { scope, template, ...edited.value };
  });
  const hasChanges = computed(() => {
    const { scope, template = 'detail' } = status.value ?? {};
    return status.value !== null && (choices.value.scope !== scope || choices.value.template !== template);
  });
  const canSave = computed(() => {
    if (form.value) return !hasSeveral.value && Boolean(draft.value?.ready);
    return targets.value.length === 1 && !targets.value[0]!.unavailable;
  });
  const permissions = computed(() => {
    const entries = targets.value.flatMap(({ id, provider = 'feishu', appId = '', test }) => {
      const code = permissionCode(test?.error ?? '') ?? (failedTest.value?.id === id && failedTest.value.code);
      return code ? [{ provider, appId, code }] : [];
    });
    return [...new Map(entries.map((entry) => [`${entry.provider} ${entry.appId}`, entry])).values()];
  });

  async function perform(name: Work, task: (current: () => boolean) => Promise<void>) {
    if (work.value) return;
    const begun = generation();
    const current = () => !ended && begun === generation();
    work.value = name;
    failedTest.value = null;
    try {
      await task(current);
      if (current()) showAbove(error, '');
    } catch (failure) {
      // The help for a missing permission says more.
      if (current()) showAbove(error, failedTest.value ? '' : errorText(failure));
    } finally {
      work.value = '';
    }
  }

  type Command = ReminderInput & { action: 'status' | 'policy' | 'save' | 'test' | 'remove' };
  const ask = (input: Command) => api.notifications(input);

  const load = async () => {
    if (state.capabilities.handoffVersion !== 2) return;
    await perform('load', async (current) => {
      const answer = await ask({ action: 'status' });
      if (current()) status.value = answer;
    });
  };

  function reset() {
    enabling.value = false;
    edited.value = {};
    closeForm();
  }

  function closeForm() {
    form.value = null;
    draft.value = null;
  }

  function openForm(target?: ShownTarget) {
    if (hasSeveral.value || (!target && targets.value.length)) return;
    draft.value = null;
    form.value = { target, key: (forms += 1) };
  }

  /** What changes the settings ends with them as they are now. */
  const change = (name: Work, input: Command) =>
    perform(name, async (current) => {
      const answer = await ask(input);
      if (!current()) return;
      status.value = answer;
      reset();
    });

  async function toggle(on: boolean) {
    if (hasSeveral.value || work.value) return;
    if (on) {
      enabling.value = true;
      if (!targets.value.length) openForm();
    } else if (status.value?.enabled) {
      const { scope, template } = status.value;
      await change('off', { action: 'policy', enabled: false, scope, template });
    } else {
      reset();
    }
  }

  async function save() {
    if (!canSave.value) return;
    const settings = { enabled: true, ...choices.value };
    if (!form.value) return change('save', { action: 'policy', ...settings });
    const { ready: _, ...target } = draft.value!;
    await change('save', { action: 'save', ...target, settings });
  }

  const test = (id: string) =>
    perform('test', async (current) => {
      try {
        const answer = await ask({ action: 'test', id });
        if (!current()) return;
        status.value = answer;
        const { provider } = answer.targets.find((target) => target.id === id) ?? {};
        const platform = localize(larkProvider(provider).name);
        notify.success(fillTranslated('测试消息已发送，请在{p0}内查看', [platform]), { id: 'notification-test' });
      } catch (failure) {
        const code = permissionCode(errorCode(failure));
        // The failure is noted with the target.
        const answer = await ask({ action: 'status' }).catch(() => null);
        if (current() && code) failedTest.value = { id, code };
        if (current() && answer) status.value = answer;
        throw failure;
      }
    });

  watch(() => state.capabilities.handoffVersion, load, { immediate: true });

  return {
    status,
    error,
    work,
    enabling,
    form,
    draft,
    targets,
    hasSeveral,
    isOn,
    choices,
    hasChanges,
    canSave,
    permissions,
    load,
    toggle,
    save,
    test,
    openForm,
    closeForm,
    edit: (patch: Partial<Choices>) => void (edited.value = { ...edited.value, ...patch }),
    remove: (id: string) => change('remove', { action: 'remove', id }),
  };
}

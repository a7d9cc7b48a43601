import { computed, reactive, ref, watch } from 'vue';
import type {
  ReminderChoice,
  ReminderInput,
  ReminderProvider,
  ReminderStatus,
} from '../../../app/lib/contracts/reception/reminders.js';
import { appForm } from '../../../app/lib/domain/sources/feishu/provider.js';
import { contactOf, useRecipientLookup } from './recipient-lookup.js';

export type ShownTarget = ReminderStatus['targets'][number];
export type SendingApplication = ReminderStatus['applications'][number];
export type SenderKind = 'existing' | 'app';

/** What is saved, once it is `ready`. */
export interface TargetDraft extends Pick<
  ReminderInput,
  'id' | 'locale' | 'provider' | 'kind' | 'appId' | 'secret' | 'choice'
> {
  ready: boolean;
}

interface Deps {
  /** The one that is edited, if it isn't a new one. */
  target: ShownTarget | undefined;
  applications(): readonly SendingApplication[];
  ask(input: ReminderInput): Promise<ReminderChoice>;
}

const providerOf = ({ provider = 'feishu' }: { provider?: ReminderProvider }) => provider;
const isGroup = ({ kind, receiver }: ShownTarget) => kind === 'webhook' || receiver === 'chat_id';

/** Who sends reminders to whom, while it is being entered. */
export function useTargetDraft({ target, applications, ask }: Deps) {
  const [first] = applications();
  const kind: SenderKind = target?.kind === 'app' || !first ? 'app' : 'existing';
  const fields = reactive({
    locale: target && isGroup(target) ? (target.locale ?? 'zh-CN') : 'account',
    provider: target?.provider ?? first?.provider ?? 'feishu',
    kind,
    appId: target?.appId ?? first?.id ?? '',
    secret: '',
    replaceSecret: false,
  });
  const query = ref('');
  const lookup = useRecipientLookup();

  const own = computed(() => applications().filter((application) => providerOf(application) === fields.provider));
  const editedApp = () => (target?.kind === 'app' && providerOf(target) === fields.provider ? target : undefined);
  const hasSavedSecret = computed(
    () => fields.kind === 'app' && editedApp()?.appId === fields.appId && !fields.replaceSecret,
  );
  const senderReady = computed(() =>
    fields.kind === 'existing'
      ? own.value.some(({ id }) => id === fields.appId)
      : appForm.test(fields.appId) && (fields.secret !== '' || hasSavedSecret.value),
  );
  const contact = computed(() => contactOf(query.value));

  const sender = () => {
    const { locale, provider, kind, appId, secret } = fields;
    return { id: target?.id, locale, provider, kind, appId, secret };
  };
  const draft = computed((): TargetDraft => {
    const choice = lookup.chosen.value;
    return { ...sender(), choice, ready: senderReady.value && choice !== '' };
  });

  function changeKind(kind: SenderKind) {
    const appId = kind === 'existing' ? own.value[0]?.id : editedApp()?.appId;
    Object.assign(fields, { kind, appId: appId ?? '', secret: '', replaceSecret: false });
  }

  function changeProvider(provider: ReminderProvider) {
    fields.provider = provider;
    changeKind(own.value.length ? 'existing' : 'app');
  }

  async function look() {
    const asked = contact.value;
    if (!senderReady.value || !asked || lookup.looking.value) return;
    await lookup.look(() => ask({ action: 'lookup', ...sender(), ...asked }));
  }

  // A person is known to one app only. At once, so that nothing can be saved in between.
  const { clear } = lookup;
  watch(
    () => [fields.provider, fields.kind, fields.appId, fields.secret, fields.replaceSecret, query.value],
    () => clear(),
    { flush: 'sync' },
  );

  return { fields, query, own, hasSavedSecret, senderReady, contact, draft, lookup, look, changeKind, changeProvider };
}

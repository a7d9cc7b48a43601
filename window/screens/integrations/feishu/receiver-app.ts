import { computed, onScopeDispose, onUnmounted, ref, shallowRef, watch } from 'vue';
import type { ReceiverAppInput, ReceiverAppState } from '../../../../app/lib/contracts/sources/receiver-apps.js';
import { larkProvider, type DocumentProvider } from '../../../../app/lib/domain/sources/feishu/provider.js';
import { errorText } from '../../../foundation/errors.js';
import { createJoinedRead } from '../../../foundation/reads/joined-read.js';
import type { Store } from '../../../foundation/store.js';
import { fillTranslated, localize } from '../../../foundation/translation.js';

const isAppId = (text: string) => /^cli_[A-Za-z0-9_-]+$/.test(text) && text.length <= 128;

/** The user's own Feishu or Lark app: made by a QR code, or entered by hand. Its secret never leaves this panel's field. */
export function useReceiverApp(id: DocumentProvider, store: Store) {
  const { api, state, action, generation, refreshConnections, replaceInSnapshot } = store;
  const provider = larkProvider(id);
  const name = computed(() => localize(provider.name));
  const request = id === 'lark' ? api.larkSetup : api.feishuSetup;
  const sourceKey = `${id}_source` as const;

  const begun = generation();
  let open = true;
  onScopeDispose(() => (open = false));
  const current = () => open && begun === generation();

  const setup = shallowRef<ReceiverAppState>();
  const take = (answer: ReceiverAppState) => void (current() && (setup.value = answer));
  /** What was done stands; the page tells if its connections can't be read. */
  const refresh = () => refreshConnections({ invalidated: true }).catch(() => {});

  const status = createJoinedRead({
    generation,
    async pass() {
      try {
        const answer = await request({ action: 'status' });
        if (!current()) return;
        const isNews = answer.configured !== setup.value?.configured;
        take(answer);
        if (answer.authorizationError) state.errors[id] = errorText(answer.authorizationError);
        else delete state.errors[id];
        if (isNews) await refresh();
      } catch (error) {
        if (current()) state.errors[id] = errorText(error);
      }
    },
  });
  const look = () => status.request(true);
  /** While nobody sees the panel, news waits. */
  let isOutdated = false;
  function follow() {
    isOutdated = document.hidden;
    if (!isOutdated) void look();
  }
  onUnmounted(
    api.onChanged(({ type, entityId }) => {
      if (type === 'connections.changed' && (!entityId || entityId === id)) follow();
    }),
  );
  void look();

  /** The newer of what the service's record and this computer say. */
  const source = computed(() => {
    const known = state.snapshot?.[sourceKey] ?? undefined;
    const { configured, source: own } = setup.value ?? {};
    if (configured === false) return undefined;
    return own && own.app_id !== known?.app_id ? own : (known ?? own);
  });
  const appId = computed(() => source.value?.app_id ?? '');
  const busy = computed(() => Boolean(state.busy[id]));
  const available = computed(
    () => state.capabilities.connections?.[id]?.available === true && state.capabilities[`${id}ReferenceVersion`] === 1,
  );

  async function perform(input: ReceiverAppInput, done?: () => void, success?: string) {
    if (busy.value) return;
    await action(
      id,
      async () => {
        if (status.inFlight) await status.request();
        if (!current()) return { canceled: true };
        take(await request(input));
        done?.();
        await refresh();
        return undefined;
      },
      success,
    );
  }

  const choice = ref<'scan' | 'existing'>('scan');

  /* The code on the screen. */

  const expired = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** A computer may have slept past the end. */
  function checkExpiry() {
    clearTimeout(timer);
    const { expired: isOver = false, expiresAt = Infinity } = setup.value ?? {};
    expired.value = isOver || expiresAt <= Date.now();
    if (!expired.value && expiresAt < Infinity) timer = setTimeout(checkExpiry, expiresAt - Date.now());
  }
  watch(setup, checkExpiry, { flush: 'sync' });
  function onVisibility() {
    checkExpiry();
    if (isOutdated) follow();
  }
  document.addEventListener('visibilitychange', onVisibility);
  onUnmounted(() => {
    clearTimeout(timer);
    document.removeEventListener('visibilitychange', onVisibility);
  });

  /* An app that was made earlier. */

  const enteredId = ref('');
  const secret = ref('');
  const canBind = computed(() => {
    const { length } = secret.value.trim();
    return isAppId(enteredId.value.trim()) && length >= 8 && length <= 256;
  });
  const forgetSecret = () => void (secret.value = '');
  onUnmounted(forgetSecret);
  watch(appId, (bound) => bound && forgetSecret());

  /* The end of it. */

  const unlinks = shallowRef<{ id: string; name: string; console: string }>();
  const appName = computed(() => source.value?.display_name?.trim() || localize('已绑定应用'));

  return {
    name,
    setup,
    source,
    appId,
    appName,
    busy,
    available,
    choice,
    expired,
    look,
    /** A registration is under way, or has run out. */
    scans: computed(() => Boolean(setup.value?.verificationURL) || setup.value?.expired === true),
    canUnlink: computed(() => isAppId(appId.value)),
    consoleURL: `${provider.api}/app`,
    error: computed(() => state.errors[id] ?? ''),
    forgetError: () => void delete state.errors[id],
    begin: (again = false) => perform({ action: 'begin', ...(again && { refresh: true }) }),
    verify: () => perform({ action: 'verify' }),
    existing: {
      id: enteredId,
      secret,
      canBind,
      forgetSecret,
      async bind() {
        if (!canBind.value || !available.value) return;
        await perform({ action: 'bind', appId: enteredId.value.trim(), secret: secret.value.trim() }, forgetSecret);
      },
    },
    unlinking: {
      target: unlinks,
      ask() {
        delete state.errors[id];
        unlinks.value = { id: appId.value, name: appName.value, console: `${provider.api}/app/${appId.value}` };
      },
      cancel: () => void (busy.value || (unlinks.value = undefined)),
      async confirm() {
        const target = unlinks.value;
        if (!target) return;
        await perform(
          { action: 'disconnect', appId: target.id, confirm: true },
          () => {
            if (current() && state.snapshot?.[sourceKey]?.app_id === target.id) {
              replaceInSnapshot({ [sourceKey]: null });
            }
            unlinks.value = undefined;
          },
          fillTranslated('{p0}关联已解除', [name.value]),
        );
      },
    },
  };
}

export type ReceiverApp = ReturnType<typeof useReceiverApp>;

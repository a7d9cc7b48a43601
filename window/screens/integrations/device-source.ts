import { onScopeDispose, ref, shallowRef, watch } from 'vue';
import type {
  DeviceNotificationsAnswer,
  DeviceNotificationsInput,
  NotificationPlatform,
} from '../../../app/lib/contracts/reception/signals.js';
import { useReturn } from '../../components/use-return.js';
import type { Store } from '../../foundation/store.js';
import { localize } from '../../foundation/translation.js';

/** Switches the notifications of a device on and off, and shows the guide to what is still missing. */
export function useDeviceSource(provider: NotificationPlatform, { api, state, notify }: Store) {
  const source = shallowRef<DeviceNotificationsAnswer>();
  const working = ref(false);
  const guide = ref<'' | 'permission' | 'forwarding'>('');
  /** Only the answer to the latest request counts. */
  let requests = 0;

  async function ask(action: DeviceNotificationsInput['action'], enabled?: boolean) {
    if (working.value) return;
    const own = (requests += 1);
    // Whoever comes back and presses the switch at once doesn't wait for the look.
    working.value = action !== 'recheck';
    try {
      const answer = await api.deviceNotifications({
        action,
        provider,
        authorization_revision: state.status.authorizationRevision!,
        ...(enabled !== undefined && { enabled }),
      });
      if (own !== requests) return;
      source.value = answer;
      if (action === 'permissions') guide.value = '';
      if (!enabled) return;
      if (answer.status === 'permission_required') guide.value = 'permission';
      if (answer.status === 'store_missing' && provider === 'iphone-notifications') guide.value = 'forwarding';
    } catch {
      if (own === requests) notify.error(localize('操作失败，请重试。'));
    } finally {
      if (own === requests) working.value = false;
    }
  }

  function forget() {
    requests += 1;
    working.value = false;
    guide.value = '';
    source.value = undefined;
  }

  const recheck = () => ask('recheck');
  void recheck();
  watch(
    () => state.status.authorizationRevision,
    () => {
      forget();
      void recheck();
    },
  );
  useReturn(() => (!source.value?.status || source.value.enabled) && recheck());
  onScopeDispose(() => (requests += 1));

  return {
    source,
    working,
    guide,
    toggle: (enabled: boolean) => ask('configure', enabled),
    openPermissions: () => ask('permissions'),
  };
}

import { deviceSnapshot } from '../../domain/account/setup-reset-view.js';
import type { ProfileView } from '../../contracts/profile.js';
import type { ConnectionsContext } from './connections.js';

interface DocumentReceiver {
  publicState: (profile: ProfileView) => Promise<{ source?: unknown; documents: Record<string, unknown> }>;
}

/** A source that only this computer has, such as its notifications. */
interface DeviceSource {
  provider: string;
  enabled: () => boolean;
  /** The last access probe for this account succeeded. */
  accessible: (scope: string) => boolean;
}

interface Dependencies {
  profile: () => ProfileView;
  /** Nothing until start-up has made them. */
  receivers: () =>
    | {
        feishu: DocumentReceiver;
        lark: DocumentReceiver;
        gitlab: { publicState: (profile: ProfileView) => Promise<unknown> };
      }
    | undefined;
  /** None outside macOS. */
  deviceSources: DeviceSource[];
}

/** Lays this computer's own connections over the state that the service answered. */
export function createStateMerge({ profile, receivers, deviceSources }: Dependencies) {
  return async (context: ConnectionsContext, state: any): Promise<any> => {
    const local = receivers();
    if (!local) return state;
    context.assertCurrent();
    const feishu = await local.feishu.publicState(profile());
    const lark = await local.lark.publicState(profile());
    const gitlab = await local.gitlab.publicState(profile());
    context.assertCurrent();
    const sources = deviceSources.map(({ provider, enabled, accessible }) => {
      const on = enabled();
      return [provider, { enabled: on, ready: on && accessible(context.scope) }] as const;
    });
    const merged = {
      ...state,
      connections: { ...state?.connections, ...Object.fromEntries(sources) },
      feishu_source: feishu.source,
      lark_source: lark.source,
      gitlab_local: gitlab,
      documents: { ...feishu.documents, ...lark.documents },
    };
    return deviceSnapshot(merged, profile());
  };
}

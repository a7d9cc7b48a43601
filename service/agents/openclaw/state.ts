import { join } from 'node:path';

/** What the releases differ in, as far as a plugin can tell. */
const releases = {
  '2026.3.7': { conversationPolicy: false, recent: false },
  '2026.4.24': { conversationPolicy: true, recent: false },
  '2026.7.35': { conversationPolicy: true, recent: false },
  '2026.9.6': { conversationPolicy: true, recent: true },
};

export type Release = keyof typeof releases;

export interface Host {
  version: Release;
  /** Plugins need `allowConversationAccess`. */
  conversationPolicy: boolean;
  /**
   * Has `plugins reload`, links folders only with `--force`, which its predecessors refuse there, and lets plugins say
   * which profiles have their tools. `config set` can compare before it writes, and errors come as JSON.
   */
  recent: boolean;
  /** The local service, which stands for the platforms. */
  service: string;
}

/** What the launcher tells the program. */
export const environmentOf = (state: string, release: Release, service: string) => ({
  OPENCLAW_STATE: state,
  OPENCLAW_RELEASE: release,
  OPENCLAW_SERVICE: service,
});

export function ownHost(): Host {
  const { OPENCLAW_RELEASE, OPENCLAW_SERVICE } = process.env as ReturnType<typeof environmentOf>;
  return { version: OPENCLAW_RELEASE, ...releases[OPENCLAW_RELEASE], service: OPENCLAW_SERVICE };
}

/** Everything lies in one folder. */
export const files = (state: string) => ({
  configuration: join(state, 'openclaw.json'),
  gateway: join(state, 'gateway.json'),
  script: join(state, 'script.json'),
  faults: join(state, 'faults.json'),
  conversations: join(state, 'conversations'),
  log: join(state, 'gateway.log'),
});

import { join } from 'node:path';

/** What the releases differ in, as far as a plugin's installer can tell. */
const releases = {
  '2026.3.7': { reload: false, guardedSet: false, conversationPolicy: false },
  '2026.4.23': { reload: true, guardedSet: true, conversationPolicy: false },
  '2026.4.24': { reload: true, guardedSet: true, conversationPolicy: true },
};

export type Release = keyof typeof releases;

export interface Host {
  version: string;
  /** Has `plugins reload`. */
  reload: boolean;
  /** `config set` can compare before it writes, and an unset section is reported as JSON. */
  guardedSet: boolean;
  /** Plugins need `allowConversationAccess`. */
  conversationPolicy: boolean;
  /** The local service, which stands for the platforms. */
  service: string;
}

export const hostOf = (release: Release, service: string): Host => ({
  version: release,
  ...releases[release],
  service,
});

/** Everything lies in one folder. */
export const files = (state: string) => ({
  host: join(state, 'host.json'),
  configuration: join(state, 'openclaw.json'),
  gateway: join(state, 'gateway.json'),
  script: join(state, 'script.json'),
  faults: join(state, 'faults.json'),
  conversations: join(state, 'conversations'),
  log: join(state, 'gateway.log'),
});

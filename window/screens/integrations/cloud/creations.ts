import { watch } from 'vue';
import type { ReceivingScope } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import { useFollowing } from '../following.js';

interface Deps {
  scopes(): readonly ReceivingScope[];
  read(): Promise<unknown>;
  /** It was being set up before. */
  failed(scope: ReceivingScope): unknown;
  /** Something else is under way. */
  locked(): boolean;
}

const creating = (scopes: readonly ReceivingScope[]) =>
  scopes.filter(({ state }) => state === 'creating').map(({ id }) => id);

/** Follows what the service is setting up. */
export function useCreations({ scopes, failed, ...rest }: Deps) {
  useFollowing({ unfinished: () => creating(scopes()), ...rest });
  watch(scopes, (now, before) => {
    const begun = creating(before);
    now.filter(({ id, state }) => state === 'failed' && begun.includes(id)).forEach(failed);
  });
}

import { codeOf } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';

interface Dependencies<Share> {
  /** Null for an address that is no share. */
  parse(address: string): Share | null;
  /** Asks the user first, which may take any time. */
  handle(share: Share): Promise<unknown>;
  log: Log;
}

/** What the user shares with Tavirn from other applications on macOS. Of the early ones, the last waits for the start-up. */
export function createShares<Share>({ parse, handle, log }: Dependencies<Share>) {
  let ready = false;
  let waiting: Share | null = null;

  function handOver(share: Share) {
    handle(share).catch((error: unknown) => void log('share', '共享的内容未能保存', { error: codeOf(error) }));
  }

  return {
    /** False when the address is no share. */
    opened(address: string): boolean {
      const share = parse(address);
      if (!share) return false;
      if (ready) handOver(share);
      else waiting = share;
      return true;
    },
    begin(): void {
      ready = true;
      if (waiting) handOver(waiting);
      waiting = null;
    },
  };
}

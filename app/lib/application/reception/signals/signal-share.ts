import type { AccountContext } from '../../../contracts/account.js';
import type { PublishChange } from '../../../contracts/app-change.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { Share, SignalRecord } from '../../../contracts/reception/signals.js';
import { sha256 } from '../../../domain/facts.js';
import { captureCollaborationSignals } from '../../../repositories/reception/signal-inbox.js';

interface Dependencies {
  /** Somebody is signed in, and nothing holds the whole connection. */
  available(): boolean;
  captureContext(): AccountContext<ProfileView>;
  inboxFile(owner: ProfileView): string;
  /** Asks the user. */
  confirm(detail: string): Promise<boolean>;
  publish: PublishChange;
  now?: () => number;
}

const longestDetail = 700;

/** Any web page could open such an address, so nothing is kept without a yes. */
export function createShareIntake({ now = Date.now, ...deps }: Dependencies) {
  let prompting = false;

  return async (share: Share | null): Promise<void> => {
    if (!share || prompting || !deps.available()) return;
    const context = deps.captureContext();
    const inbox = deps.inboxFile(context.owner);
    prompting = true;
    try {
      const detail = [share.title, share.url, share.text].filter(Boolean).join('\n').slice(0, longestDetail);
      if (!(await deps.confirm(detail))) return;
      context.assertCurrent();
      const added = captureCollaborationSignals(inbox, [shareSignal(share, now())]);
      if (added > 0) deps.publish('events.changed');
    } finally {
      prompting = false;
    }
  };
}

/** The same request always has the same id. */
function shareSignal({ requestId, url, title, text }: Share, now: number): SignalRecord {
  const id = sha256(`mac-share\0${requestId}`).slice(0, 32);
  return {
    id,
    url,
    title,
    text,
    share_device: 'mac',
    provider: 'share',
    intake: 'mark',
    topic: 'content',
    event: 'share.content_submitted',
    received_at: Math.floor(now / 1000),
    attachment_id: null,
  };
}

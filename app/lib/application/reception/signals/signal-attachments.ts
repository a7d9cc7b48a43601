import type { AccountContext, ServiceCall } from '../../../contracts/account.js';
import { Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { SignalPicture } from '../../../contracts/service-answers.js';
import { isShowable } from '../../../domain/reception/picture-size.js';
import { readBrowserMarkScreenshot, readSignalEvent } from '../../../repositories/reception/signal-inbox.js';

interface Dependencies {
  captureContext(): AccountContext<ProfileView>;
  inboxFile(owner: ProfileView): string;
  request: ServiceCall;
  /** A picture of the service's storage as a data URL, or the empty text. */
  screenshot(url: string): Promise<string>;
}

const form = /^\/api\/v1\/collaboration-signals\/([0-9a-f]{32})\/attachments\/([0-9a-f]{48})$/;

const shown = (data: string): SignalPicture => (isShowable(data) ? { data } : { deleted: true });

/** The picture of a saved browser mark: from this computer, or from the service where it is still there. */
export function createSignalAttachments({ captureContext, inboxFile, request, screenshot }: Dependencies) {
  return {
    matches: (endpoint: string) => form.test(endpoint),

    async read(endpoint: string, signal?: AbortSignal): Promise<SignalPicture> {
      const [, id = '', attachment = ''] = form.exec(endpoint) ?? [];
      const context = captureContext();
      const inbox = inboxFile(context.owner);
      const mark = readSignalEvent(inbox, id);
      const own = mark?.provider === 'browser' && mark.attachment_id === attachment;
      if (!own) throw new Failure('event_not_found');
      const saved = readBrowserMarkScreenshot(inbox, id, attachment);
      if (saved) return shown(saved);

      const answer = (await request(endpoint, undefined, signal)) as { url?: string; deleted?: unknown };
      context.assertCurrent();
      if (!answer.url) return { deleted: answer.deleted === true };
      const data = await screenshot(answer.url);
      context.assertCurrent();
      if (!data) throw new Failure('image_unavailable');
      return shown(data);
    },
  };
}

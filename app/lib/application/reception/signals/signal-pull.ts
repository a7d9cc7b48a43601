import type { AccountContext } from '../../../contracts/account.js';
import type { PublishChange } from '../../../contracts/app-change.js';
import type { SignalSource } from '../../../contracts/bridge.js';
import { Failure } from '../../../contracts/failure.js';
import type { Log } from '../../../contracts/log.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { ReceptionJob, SignalCapabilities, SignalRecord } from '../../../contracts/reception/signals.js';
import { eventPresentation } from '../../../domain/events/event-presentation.js';
import { pluginError } from '../../../domain/openclaw/plugin-errors.js';
import { isAttachmentID, isSignalID } from '../../../domain/reception/signal-rules.js';
import { formerBindingIDs, verifiedBindingIDs } from '../../../repositories/artifacts/artifact-store.js';
import {
  captureCollaborationSignals,
  captureGithubSignals,
  readBrowserMarkScreenshot,
  readSignalEvent,
} from '../../../repositories/reception/signal-inbox.js';

interface Dependencies {
  captureContext(): AccountContext<ProfileView>;
  inboxFile(owner: ProfileView): string;
  statePath(owner: ProfileView): string;
  authenticatedRequest(owner: ProfileView, endpoint: string, data?: unknown, signal?: AbortSignal): Promise<any>;
  /** A picture of the service's storage as a data URL, or the empty text. */
  screenshot(url: string): Promise<string>;
  publish: PublishChange;
  log: Log;
}

interface Pull {
  owner: ProfileView;
  inbox: string;
  capabilities: SignalCapabilities;
  /** Fails once the answer is of no use to anybody. */
  send(endpoint: string, data?: unknown): Promise<any>;
  assertLive(): void;
}

interface Screenshots {
  /** By signal. */
  found: Map<string, string>;
  /** The signals for which the service has none any more. */
  deleted: Set<string>;
}

const pageLength = 20;

/**
 * Moves what the service keeps for this device into the inbox, one page of one source at a time. Ids are acknowledged
 * only when they are safely there, and again whenever the service offers them again.
 */
export function createSignalPull(deps: Dependencies) {
  const { publish, log } = deps;
  function added(count: number) {
    if (count === 0) return;
    publish('events.changed');
    publish('usage.changed');
  }

  /** Names the link for which feedback came too late. */
  function withFormerLinks(owner: ProfileView, items: readonly SignalRecord[]): SignalRecord[] {
    const former = formerBindingIDs(deps.statePath(owner), owner.deviceId);
    return items.map((item) => {
      const former_binding_id = former.get(item?.object?.externalId ?? item?.external_id);
      return former_binding_id && isForAgent(item) ? { ...item, former_binding_id } : item;
    });
  }

  async function pullGithub({ owner, inbox, capabilities, send, assertLive }: Pull): Promise<boolean> {
    if (!capabilities.github) return false;
    const items = listOf(
      await send(`/api/v1/github-signals${capabilities.githubUpdates ? '?updates=1' : ''}`),
      'invalid_github_signal_response',
    );
    if (items.length === 0) return false;
    let bindings = new Map<unknown, string>();
    try {
      const artifacts = items.map((item) => item?.object?.externalId);
      bindings = verifiedBindingIDs(deps.statePath(owner), owner.deviceId, artifacts);
    } catch (error) {
      await log('events', '产物关联核对失败，已保留本地记录', { error: pluginError(error) });
      assertLive();
    }
    const signals = withFormerLinks(owner, items);
    added(captureGithubSignals(inbox, signals, ({ object }) => bindings.get(object.externalId) ?? ''));
    await send('/api/v1/github-signals/received', { ids: idsOf(items) });
    return items.length === pageLength;
  }

  async function pullDirect(source: 'gmail' | 'share', { inbox, capabilities, send }: Pull): Promise<boolean> {
    if (!capabilities[source]) return false;
    const endpoint = `/api/v1/${source}-signals`;
    const answer = (await send(endpoint)) as Page;
    const items = listOf(answer);
    if (items.some((item) => item?.provider !== source)) throw new Failure('invalid_collaboration_signal_response');
    if (items.length === 0) return false;
    added(captureCollaborationSignals(inbox, items));
    await send(`${endpoint}/received`, { ids: idsOf(items) });
    return hasMore(answer, items);
  }

  async function pullCollaboration(pull: Pull): Promise<boolean> {
    const { owner, inbox, send, assertLive } = pull;
    const { collaboration, browserMark, workspace, batch, markLocalImages } = pull.capabilities;
    if (!collaboration && !browserMark && !workspace && !batch) return false;
    const flags = [browserMark && 'browser_mark=1', workspace && 'workspace=1', batch && 'batch2=1'].filter(Boolean);
    const endpoint = '/api/v1/collaboration-signals';
    const answer = (await send(endpoint + (flags.length ? `?${flags.join('&')}` : ''))) as Page;
    const items = listOf(answer);
    if (items.length === 0) return false;

    const screenshots: Screenshots = { found: new Map(), deleted: new Set() };
    const ready: SignalRecord[] = [];
    for (const item of items) {
      if (!isMarkWithPicture(item) || (await fetchScreenshot(pull, item, screenshots))) ready.push(item);
    }
    assertLive();
    added(captureCollaborationSignals(inbox, withFormerLinks(owner, ready), screenshots.found));

    const hasPicture = (item: SignalRecord) => isMarkWithPicture(item) && !screenshots.deleted.has(item.id);
    // The picture of a mark that the user has cleared is never kept, and needn't be.
    const isKept = ({ id, attachment_id }: SignalRecord) =>
      readBrowserMarkScreenshot(inbox, id, attachment_id as string) || !readSignalEvent(inbox, id);
    const marks = ready.filter((item) => item.provider === 'browser' && (!hasPicture(item) || isKept(item)));
    const received = {
      ids: idsOf(ready.filter(({ provider }) => provider !== 'browser' && provider !== 'websub')),
      browser_mark_ids: idsOf(marks),
      browser_mark_saved_ids: markLocalImages ? idsOf(marks.filter(hasPicture)) : [],
      websub_ids: idsOf(ready.filter(({ provider }) => provider === 'websub')),
    };
    const { ids, ...others } = received;
    const named = Object.entries(others).filter(([, list]) => list.length > 0);
    if (ids.length || named.length) await send(`${endpoint}/received`, { ids, ...Object.fromEntries(named) });
    if (ready.length < items.length) throw new Failure('image_unavailable');
    return hasMore(answer, items);
  }

  /** False when the mark has to wait: the service deletes a picture once its mark was acknowledged. */
  async function fetchScreenshot(
    { inbox, send, assertLive }: Pull,
    { id, attachment_id }: SignalRecord,
    { found, deleted }: Screenshots,
  ): Promise<boolean> {
    const valid = isSignalID(id) && isAttachmentID(attachment_id);
    if (!valid) throw new Failure('invalid_browser_mark');
    if (readBrowserMarkScreenshot(inbox, id, attachment_id)) return true;
    try {
      const answer = (await send(`/api/v1/collaboration-signals/${id}/attachments/${attachment_id}`)) as Answer;
      if (!answer.url && answer.deleted === true) {
        deleted.add(id);
        return true;
      }
      const screenshot = typeof answer.url === 'string' ? await deps.screenshot(answer.url) : '';
      if (!screenshot) throw new Failure('image_unavailable');
      assertLive();
      found.set(id, screenshot);
      return true;
    } catch {
      assertLive();
      await log('events', '网页截图等待保存到本机', { error: 'image_unavailable' });
      return false;
    }
  }

  /** True when this source should be asked again soon. */
  return async (job: ReceptionJob, source: SignalSource, capabilities: SignalCapabilities): Promise<boolean> => {
    const context = deps.captureContext();
    const { owner } = context;
    const assertLive = () => {
      job.assertCurrent();
      if (context.current().paused) throw new Failure('receiver_paused');
    };
    const pull: Pull = {
      owner,
      inbox: deps.inboxFile(owner),
      capabilities,
      assertLive,
      async send(endpoint, data) {
        const answer: unknown = await deps.authenticatedRequest(owner, endpoint, data, job.signal);
        assertLive();
        return answer;
      },
    };
    if (source === 'github') return pullGithub(pull);
    return source === 'collaboration' ? pullCollaboration(pull) : pullDirect(source, pull);
  };
}

type Answer = Record<string, unknown>;
type Page = Answer | null;

function listOf(answer: Page, refused = 'invalid_collaboration_signal_response'): SignalRecord[] {
  if (!Array.isArray(answer?.items)) throw new Failure(refused);
  return answer.items as SignalRecord[];
}

const idsOf = (items: readonly SignalRecord[]) => items.map(({ id }) => id);
const hasMore = (answer: Page, items: readonly unknown[]) => answer?.hasMore === true || items.length === pageLength;
/** Nothing about the item has been checked yet. */
const isMarkWithPicture = (item: SignalRecord | null) => item?.provider === 'browser' && Boolean(item.attachment_id);

/** Not what was taken back, and no approval without a word. */
function isForAgent({ provider, topic, action, github_message }: SignalRecord): boolean {
  if (topic !== 'comment' || action === 'deleted' || action === 'dismissed') return false;
  return provider !== 'github' || Boolean(eventPresentation({ message: github_message }).text);
}

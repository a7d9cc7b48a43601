import type { SavedSignal, StoredEvent } from '../../contracts/artifacts/event-views.js';
import type { SignalRecord } from '../../contracts/reception/signals.js';
import { eventBody, type DeliveryTarget, type EventBody, type TargetStatus } from '../../data-contracts/index.js';
import { safeURL } from '../artifacts/artifact-identity.js';
import { browserMarkTitle } from './event-labels.js';
import { eventPresentation, type EventPresentation } from './event-presentation.js';
import { domainEventPresentation } from './generated-copy.js';

/** A stored event as the window reads it. */
export function publicEvent(event: EventBody): StoredEvent {
  const { observed_at: _observed, targets, ...body } = eventBody(event);
  return domainEventPresentation({
    ...inSeconds(body),
    targets: targets.map(({ relationship, observed_at: _seen, ...target }: DeliveryTarget) => ({
      ...inSeconds(target),
      runtime: relationship?.work_context?.runtime,
    })),
    time_unit: 'unix_s' as const,
  });
}

const times = ['created_at', 'received_at', 'updated_at', 'execution_started_at'] as const;

function inSeconds<Timed extends object>(value: Timed): Timed {
  const copy = { ...value } as Timed & Record<string, unknown>;
  for (const name of times) {
    const time = copy[name];
    if (typeof time === 'number') Object.assign(copy, { [name]: time / 1000 });
  }
  return copy;
}

const savedPrefix = 'signal:';

/** The saved signal that an event's id in the window names, or null. */
export const savedSignalID = (event: string): string | null =>
  event.startsWith(savedPrefix) ? event.slice(savedPrefix.length) : null;

/** A saved signal as the window reads it. */
export function publicSignalEvent(signal: SignalRecord): SavedSignal {
  const { id, provider, topic, event, intake, received_at, target_updated_at, target_status } = signal;
  const link = safeURL(signal.url);
  const isMark = provider === 'browser' && intake === 'mark';
  const isUpdate = provider === 'github' && (topic === 'issue' || topic === 'release');
  const github = provider === 'github' && !isUpdate && event ? githubCopy(signal, link) : undefined;
  const workspace =
    signal.workspace_feedback && eventPresentation({ message: JSON.stringify(signal.workspace_feedback) });

  const title = () => {
    if (provider === 'gmail') return signal.title || '新邮件';
    if (provider === 'share') return signal.title || link || '系统分享';
    if (isMark) return browserMarkTitle(signal);
    if (isUpdate) return topic === 'issue' ? 'Issue 新建' : signal.prerelease === true ? '预发行版发布' : '版本发布';
    const fallback = provider === 'browser' ? link : topic === 'comment' ? '新评论' : '状态更新';
    return github?.title || workspace?.title || signal.title || fallback;
  };
  const text = () => {
    if (provider === 'gmail') return signal.sender;
    return isUpdate ? signal.title : github?.text || workspace?.text || signal.text;
  };
  const told = signal.event_items ? signal : workspace;

  return {
    id: savedPrefix + id,
    provider,
    saved_signal: true,
    title: title(),
    generated_title:
      isMark || isUpdate || Boolean(github) || provider === 'google' || (!signal.title && provider !== 'browser'),
    text: text() || '',
    source_url: link,
    repo: signal.repository || '',
    object: { kind: signal.object_kind, ...(isMark && { title: signal.title || link }) },
    event_kind: event,
    action: signal.action,
    matched_scopes: signal.matched_scopes,
    created_at: received_at,
    updated_at: target_updated_at ? target_updated_at / 1000 : received_at,
    targets: target_status ? [savedResult(signal, target_status)] : [],
    ...(told && { actor: told.actor, event_items: told.event_items }),
    ...((isUpdate || workspace) && { handling: 'record' as const }),
    ...(isUpdate && { release_tag: signal.tag }),
    ...((isUpdate || provider === 'gmail' || event === 'device.notification') && { occurred_at: signal.occurred_at }),
    ...(numbered.has(provider) && { pr_number: signal.location?.number || numberIn(link) }),
    ...(provider === 'gitlab' && { instance: signal.instance }),
    ...(provider === 'share' && { intake, share_device: signal.share_device }),
    ...(provider === 'browser' && {
      intake,
      source_event_id: signal.source_event_id,
      attachment_id: signal.attachment_id,
      captureKind: signal.capture?.kind,
    }),
  };
}

function githubCopy(signal: SignalRecord, url: string): EventPresentation {
  const { github_message, object_kind, event, action, text } = signal;
  const type = object_kind === 'issue' ? 'github_issue_event' : 'github_pr_event';
  const message = github_message || JSON.stringify({ type, event_type: event, action, body: text, url });
  return eventPresentation({ message });
}

const savedResult = ({ target_updated_at, target_error }: SignalRecord, status: TargetStatus) => ({
  id: 'saved-result',
  target_type: 'openclaw',
  status,
  updated_at: (target_updated_at ?? 0) / 1000,
  last_error: target_error ?? '',
});

const numbered = new Set(['github', 'gitlab', 'gitee']);

/** The number of the pull request or issue that a link leads to. */
const numberIn = (link: string): string | undefined =>
  /\/(?:pulls?|merge_requests|issues)\/([1-9][0-9]*)(?:[/?#]|$)/.exec(link)?.[1];

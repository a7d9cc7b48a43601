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

type Shown = Partial<SavedSignal>;

const reachedNobody = { target_status: 'failed', target_error: 'artifact_local_binding_missing' } as const;

/** A saved signal as the window reads it. Feedback for a link that is lost says so until there is a new one. */
export function publicSignalEvent(saved: SignalRecord, lostLinks: readonly string[] = []): SavedSignal {
  const signal = lostLinks.includes(saved.former_binding_id ?? '') ? { ...saved, ...reachedNobody } : saved;
  const { id, provider, event, received_at, target_updated_at, target_status } = signal;
  const link = safeURL(signal.url);
  return {
    id: savedPrefix + id,
    provider,
    saved_signal: true,
    title: signal.title || (signal.topic === 'comment' ? '新评论' : '状态更新'),
    generated_title: !signal.title,
    text: signal.text || '',
    source_url: link,
    repo: signal.repository || '',
    object: { kind: signal.object_kind },
    event_kind: event,
    action: signal.action,
    matched_scopes: signal.matched_scopes,
    created_at: received_at,
    updated_at: target_updated_at ? target_updated_at / 1000 : received_at,
    targets: target_status ? [savedResult(signal, target_status)] : [],
    ...(signal.event_items && { actor: signal.actor, event_items: signal.event_items }),
    ...(event === 'device.notification' && { occurred_at: signal.occurred_at }),
    ...(numbered.has(provider) && { pr_number: signal.location?.number || numberIn(link) }),
    ...kindOf(signal)(signal, link),
  };
}

/** What is particular about a kind of signal. */
function kindOf({
  provider,
  topic,
  event,
  workspace_feedback,
}: SignalRecord): (signal: SignalRecord, link: string) => Shown {
  if (provider === 'github' && (topic === 'issue' || topic === 'release')) return githubUpdate;
  if (provider === 'github' && event) return githubFeedback;
  if (workspace_feedback) return workspaceFeedback;
  return kinds[provider] ?? (() => ({}));
}

const kinds: Partial<Record<string, (signal: SignalRecord, link: string) => Shown>> = {
  gmail: ({ title, sender, occurred_at }) => ({ title: title || '新邮件', text: sender || '', occurred_at }),
  share: ({ title, intake, share_device }, link) => ({ title: title || link || '系统分享', intake, share_device }),
  google: () => ({ generated_title: true }),
  gitlab: ({ instance }) => ({ instance }),
  browser(signal, link) {
    const { title, object_kind, intake, source_event_id, attachment_id, capture } = signal;
    const isMark = intake === 'mark';
    return {
      title: isMark ? browserMarkTitle(signal) : title || link,
      generated_title: isMark,
      ...(isMark && { object: { kind: object_kind, title: title || link } }),
      intake,
      source_event_id,
      attachment_id,
      captureKind: capture?.kind,
    };
  },
};

/** A new issue or release. */
function githubUpdate({ topic, prerelease, title, tag, occurred_at }: SignalRecord): Shown {
  const released = prerelease === true ? '预发行版发布' : '版本发布';
  return {
    title: topic === 'issue' ? 'Issue 新建' : released,
    generated_title: true,
    text: title || '',
    handling: 'record',
    release_tag: tag,
    occurred_at,
  };
}

function githubFeedback(signal: SignalRecord, url: string): Shown {
  const { github_message, object_kind, event, action, text } = signal;
  const type = object_kind === 'issue' ? 'github_issue_event' : 'github_pr_event';
  const message = github_message || JSON.stringify({ type, event_type: event, action, body: text, url });
  return { ...worded(eventPresentation({ message })), generated_title: true };
}

function workspaceFeedback(signal: SignalRecord): Shown {
  const copy = eventPresentation({ message: JSON.stringify(signal.workspace_feedback) });
  const { actor, event_items } = signal.event_items ? signal : copy;
  return { ...worded(copy), handling: 'record', actor, event_items };
}

/** Where the copy is silent, the signal's own words stay. */
const worded = ({ title, text }: EventPresentation): Shown => ({ ...(title && { title }), ...(text && { text }) });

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

import type {
  RelationshipDetail,
  ShownEntry,
  TimestampKind,
} from '../../../app/lib/contracts/artifacts/relationship-views.js';
import { linkedEventID, relationshipTimestamp } from '../../../app/lib/domain/artifacts/relationship-timeline.js';
import type { Course } from '../../components/Thread.vue';
import { deliveryStatusLabels } from '../../foundation/catalogues.js';
import { dateFormat, formatShortTime } from '../../foundation/formats.js';
import { localize, writtenText } from '../../foundation/translation.js';
import type { Node } from './timeline.js';

type Relationship = RelationshipDetail['relationships'][number];
type Artifact = RelationshipDetail['artifacts'][number];

export interface NodeArtifact {
  relationship: Relationship;
  artifact: Artifact;
}

const labels = new Map([
  ['verified', '已关联'],
  ['pending', '等待确认'],
  ['needs_attention', '需要处理'],
  ['confirmed', '已核验'],
  ['association', '已关联'],
  ['feedback', '收到外部反馈'],
  ['delivery', '处理状态已更新'],
  ['reply', '平台回帖'],
  ['reply_complete', '回帖已结束'],
]);

export const stateLabel = (value: string) =>
  localize(labels.get(value) ?? deliveryStatusLabels.get(value) ?? (value || '—'));

const timeKinds: Record<TimestampKind, string> = {
  occurred: '发生时间',
  received: '接收时间',
  observed: '记录时间',
  unknown: '时间未记录',
};

export const timeKindLabel = (entry: ShownEntry) => localize(timeKinds[relationshipTimestamp(entry).kind]);

export const fullTime = (at: number | null) => (at === null ? localize('时间未记录') : formatShortTime(at / 1000));

export const entryTime = (entry: ShownEntry) => fullTime(relationshipTimestamp(entry).at);

const day = dateFormat({ year: 'numeric', month: 'long', day: 'numeric' });
const clock = dateFormat({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

export function dayText(entry: ShownEntry): string {
  const { at } = relationshipTimestamp(entry);
  if (at === null) return localize('时间未记录');
  return day(at);
}

export function clockText(entry: ShownEntry): string {
  const { at } = relationshipTimestamp(entry);
  if (at === null) return '—';
  return clock(at);
}

/** Titles of feedback are the platform's wording; all others are ours. */
export const nodeTitle = ({ kind, title, generated_title: generated }: ShownEntry) =>
  kind === 'feedback' && !generated ? title : localize(title);

const icons = new Map([
  ['association', 'link'],
  ['feedback', 'message'],
  ['delivery', 'success'],
  ['reply', 'shield'],
  ['reply_complete', 'check'],
]);
export const nodeIcon = ({ kind }: ShownEntry) => icons.get(kind) ?? 'records';

export const artifactName = ({ title, native_id: id, url }: Artifact) => title || id || url || localize('产物');

/** The artifacts that a node is about, each once. */
export function nodeArtifacts(
  { entries }: { entries: readonly ShownEntry[] },
  { relationships, artifacts }: Pick<RelationshipDetail, 'relationships' | 'artifacts'>,
): NodeArtifact[] {
  const found = new Map<string, NodeArtifact>();
  for (const { relationship_id, artifact_id } of entries) {
    const relationship = relationships.find(({ id }) => id === relationship_id);
    const artifact = artifacts.find(({ id }) => id === artifact_id);
    if (relationship && artifact && !found.has(relationship.id)) found.set(relationship.id, { relationship, artifact });
  }
  return [...found.values()];
}

export function nodeSummary({ entries: [lead], artifacts }: Pick<Node, 'entries' | 'artifacts'>): string {
  if (lead!.status) return stateLabel(lead!.status);
  const text = writtenText(lead!);
  if (lead!.text_continues) return `${text.trimEnd()}…`;
  return text || artifacts.map(({ artifact }) => artifactName(artifact)).join(' · ');
}

const troubled = new Set(['failed', 'uncertain', 'needs_attention', 'cancelled']);
const arrived = new Set(['done', 'sent', 'confirmed', 'verified']);

/** How far a node's feedback came. */
export function nodeCourse({ outcomes = [], status }: ShownEntry): Course {
  const states = outcomes.length ? outcomes : status ? [status] : [];
  if (states.some((state) => troubled.has(state))) return 'broken';
  if (states.some((state) => state === 'pending' || state === 'running')) return 'underway';
  return states.some((state) => arrived.has(state)) ? 'arrived' : 'idle';
}

/** What the drawer tells itself. The event that an entry refers to has a page of its own. */
export function nodeFacts({ entries }: Pick<Node, 'entries'>): ShownEntry[] {
  const facts = new Map<string, ShownEntry>();
  for (const entry of entries) {
    const key = factKey(entry);
    if (!linkedEventID(entry) && !facts.has(key)) facts.set(key, entry);
  }
  return [...facts.values()];
}

/** The same for entries that differ only in what they belong to or when they were seen. */
const factKey = (entry: ShownEntry) =>
  JSON.stringify([
    entry.kind,
    entry.title,
    entry.status,
    entry.occurred_at,
    entry.received_at,
    entry.actor,
    entry.text,
    entry.event_items,
    entry.error,
    entry.attempts,
    entry.wait_reason,
    entry.failure_cause,
    entry.skip_reason,
    entry.native_id,
    entry.batch_id,
    entry.event_id,
    entry.caused_by,
  ]);

const normal = (url: string) => (URL.canParse(url) ? new URL(url).href : url);

/** Where the facts can be read on their platform, besides the artifacts themselves. */
export function sourceLinks({ entries, artifacts }: Node): string[] {
  const seen = new Set(artifacts.flatMap(({ artifact }) => (artifact.url ? normal(artifact.url) : [])));
  return entries.flatMap((entry) => {
    const url = entry.source_url;
    if (!url || linkedEventID(entry) || seen.has(normal(url))) return [];
    seen.add(normal(url));
    return url;
  });
}

/** One entry for each event of the node; the one that somebody came for stands for its event. */
export function eventLinks({ entries }: Pick<Node, 'entries'>, focused: string): { event: string; entry: string }[] {
  const links = new Map<string, string>();
  for (const entry of entries) {
    const event = linkedEventID(entry);
    if (event && (!links.has(event) || entry.id === focused)) links.set(event, entry.id);
  }
  return [...links].map(([event, entry]) => ({ event, entry }));
}

import { expect, test } from 'vitest';
import type { ShownEntry } from '../../../app/lib/contracts/artifacts/relationship-views.js';
import { shortAgent, shortReference } from './names.js';
import { eventLinks, nodeFacts, nodeSummary, sourceLinks, type NodeArtifact } from './node-texts.js';

const node = (...entries: object[]) => ({
  id: 'n',
  artifacts: [] as NodeArtifact[],
  entries: entries.map((entry, index) => ({ id: `e${index}`, caused_by: [], ...entry })) as unknown as ShownEntry[],
});

test('a fact is told once, an event has a page of its own', () => {
  const fact = { kind: 'reply', title: 'r', native_id: '7' };
  const shown = node(fact, { ...fact, observed_at: 5, relationship_id: 'other' }, { ...fact, native_id: '8' });
  expect(nodeFacts(shown).map(({ id }) => id)).toEqual(['e0', 'e2']);
  expect(nodeFacts(node({ kind: 'feedback', event_id: 'event' }))).toEqual([]);
});

test('a source is offered once, and not where the artifact leads already', () => {
  const artifacts = [{ artifact: { url: 'https://example.org/pr' } }] as unknown as NodeArtifact[];
  const urls = ['https://EXAMPLE.org/pr', 'https://example.org/reply', 'https://example.org/reply', 'no address'];
  const shown = node(...urls.map((source_url) => ({ kind: 'reply', source_url })));
  expect(sourceLinks({ ...shown, artifacts })).toEqual(['https://example.org/reply', 'no address']);
});

test('the entry that somebody came for stands for its event', () => {
  const shown = node(
    { kind: 'feedback', event_id: 'a' },
    { kind: 'delivery', event_id: 'a' },
    { kind: 'feedback', event_id: 'b' },
  );
  expect(eventLinks(shown, 'e1')).toEqual([
    { event: 'a', entry: 'e1' },
    { event: 'b', entry: 'e2' },
  ]);
});

test('a text that goes on in its event ends with a sign for it', () => {
  const summary = (text_continues?: boolean) =>
    nodeSummary(node({ kind: 'feedback', event_id: 'event', text: 'Please water ', text_continues }));
  expect([summary(true), summary()]).toEqual(['Please water…', 'Please water ']);
});

test('long names are cut between characters', () => {
  const family = '👩‍👩‍👧';
  expect([shortAgent(family.repeat(16)), shortAgent(family.repeat(17)), shortAgent('')]).toEqual([
    family.repeat(16),
    `${family.repeat(16)}…`,
    '—',
  ]);
  expect([shortReference('x'.repeat(30)).length, shortReference('x'.repeat(31)).length]).toEqual([30, 27]);
});

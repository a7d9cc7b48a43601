import { runtimeNames } from '../../foundation/catalogues.js';

export const runtimeOptions = [
  { value: '', label: '全部 Agent 平台' },
  ...[...runtimeNames].map(([value, label]) => ({ value, label, translateLabel: false })),
];

const characters = new Intl.Segmenter();

/** By what people see as characters, so that no emoji is cut in two. */
export function shortAgent(name: string): string {
  const all = Array.from(characters.segment(name || '—'), ({ segment }) => segment);
  return all.length > 16 ? `${all.slice(0, 16).join('')}…` : all.join('');
}

export const shortReference = (reference: string) =>
  reference.length > 30 ? `${reference.slice(0, 18)}…${reference.slice(-8)}` : reference;

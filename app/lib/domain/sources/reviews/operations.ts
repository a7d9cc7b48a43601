/*
 * Sorts calls of the collaboration API into operations by matching the path against two tables,
 * one for calls with data and one for calls without. Whatever matches no pattern has no operation,
 * so a new call must be entered here first.
 */
import { form } from '../../ids.js';

export type ReviewOperation = 'review-read' | 'review-create' | 'review-result';

const api = '/api/collaboration/v1';
const id = '[0-9a-f]{48}';
const round = `${api}/spaces/${id}`;
const cursor = `cursor=\\d{1,16}%3A${id}`;

const changes: [RegExp, ReviewOperation][] = [
  [form(`${api}/device/(summaries|recent|events)`), 'review-read'],
  [form(`${api}/spaces`), 'review-create'],
  [form(`${round}/(activate|invitations|edit|reopen|close)`), 'review-create'],
];
const reads: [RegExp, ReviewOperation][] = [
  [form(`${round}(/members|/feedback(/${id})?)?`), 'review-read'],
  [form(`${round}/feedback\\?(${cursor}|order=newest(&limit=20)?(&${cursor})?)`), 'review-read'],
  [form(`${round}/feedback/${id}/image`), 'review-result'],
];

/** The operation that a call of the collaboration API belongs to. Those without one may not be made. */
export function reviewOperation(path: unknown, data?: unknown): ReviewOperation | undefined {
  if (typeof path !== 'string') return undefined;
  // Only undefined makes a read: an empty object, or even null, looks in the table of changes.
  return (data === undefined ? reads : changes).find(([pattern]) => pattern.test(path))?.[1];
}

import { expect, test } from 'vitest';
import { browserStep, noStep, type BrowserStepEvent, type BrowserStepState } from './browser-step.js';

const authorizes: BrowserStepState = { waits: 'authorization', id: '1', note: '' };
const picks: BrowserStepState = { waits: 'files', id: '2', note: '' };
const unfinished = { ...noStep, note: '授权未完成，请重新发起授权。' };

const cases: [string, BrowserStepState, BrowserStepEvent, BrowserStepState][] = [
  ['a page is opened', unfinished, { type: 'opened', waits: 'files', id: '2' }, picks],
  ['the browser could not be opened', authorizes, { type: 'forgotten' }, noStep],
  ['the user comes back too early', authorizes, { type: 'answered', status: 'pending' }, authorizes],
  [
    'the user asks too early',
    authorizes,
    { type: 'answered', status: 'pending', asked: true },
    { ...authorizes, note: '等待授权。' },
  ],
  ['the user said yes', authorizes, { type: 'answered', status: 'connected' }, noStep],
  ['the user said no', authorizes, { type: 'answered', status: 'failed' }, unfinished],
  ['the page ran out', authorizes, { type: 'answered', status: 'expired' }, unfinished],
  ['the choice of files ran out', picks, { type: 'answered', status: 'expired' }, noStep],
  ['it ended in a way that nobody knows yet', authorizes, { type: 'answered', status: 'withdrawn' }, noStep],
];

test.each(cases)('%s', (_, before, event, after) => {
  expect(browserStep(before, event)).toEqual(after);
});

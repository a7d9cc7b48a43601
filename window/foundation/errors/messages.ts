import { accountErrors } from './account.js';
import { deliveryErrors } from './delivery.js';
import { feishuErrors } from './feishu.js';
import { historyErrors } from './history.js';
import { openClawErrors } from './openclaw.js';
import { reminderErrors } from './reminders.js';
import { runtimeErrors } from './runtimes.js';
import { sourceErrors } from './sources.js';

/** What each error code means to the user: what happened and what to do next. */
export const errorMessages: ReadonlyMap<string, string> = new Map(
  [
    accountErrors,
    sourceErrors,
    feishuErrors,
    reminderErrors,
    openClawErrors,
    runtimeErrors,
    deliveryErrors,
    historyErrors,
  ].flatMap((messages) => Object.entries(messages)),
);

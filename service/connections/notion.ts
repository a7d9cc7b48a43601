import type { Routes } from '../http.js';
import type { BrowserSteps } from './browser-steps.js';
import { connect } from './connected.js';

export const notionRoutes = (steps: BrowserSteps): Routes => ({
  'POST /api/v1/connections/notion/authorize': steps.start('notion', {
    ...{ name: 'Notion', perDevice: true },
    accept: (account) => connect(account, 'notion'),
  }),
});

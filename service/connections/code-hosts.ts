import type { Routes } from '../http.js';
import type { BrowserSteps } from './browser-steps.js';
import { connect } from './connected.js';

/** Gitee and the public GitLab. */
const codeHosts = { gitee: 'Gitee', gitlab: 'GitLab' };

export const codeHostRoutes = (steps: BrowserSteps): Routes =>
  Object.fromEntries(
    Object.entries(codeHosts).map(([id, name]) => [
      `POST /api/v1/connections/${id}/authorize`,
      steps.start(id, { name, perDevice: true, accept: (account) => connect(account, id) }),
    ]),
  );

import { check, type Call, type Routes } from '../http.js';
import type { BrowserSteps } from './browser-steps.js';
import { connect } from './connected.js';

/** What everybody's GitHub account has. */
const installation = {
  repositories: { 7: { id: 7, repo: 'ann/garden', installation_id: 3 } },
  installations: { 3: { account: 'ann' } },
};

/** GitHub's part of the connections snapshot. */
export const githubState = ({ account }: Call) =>
  account.connections?.github ? installation : { repositories: {}, installations: {} };

export function githubRoutes(steps: BrowserSteps): Routes {
  const start = steps.start('github', { name: 'GitHub', accept: (account) => connect(account, 'github') });
  return {
    'POST /api/v1/connections/github/authorize': start,
    'POST /api/v1/connections/github/connect': start,
    'POST /api/v1/connections/github/install': start,

    'POST /api/v1/connections/github/sync': ({ account, data: { all, id } }) => {
      check(all === true || id, 'invalid_synchronisation');
      check(account.connections?.github, 'github_authorization_required', 409);
      return {};
    },
  };
}

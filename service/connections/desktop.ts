import { check, type Routes } from '../http.js';
import type { BrowserSteps } from './browser-steps.js';
import { connect } from './connected.js';

interface Source {
  id: string;
  name: string;
  perDevice?: boolean;
}

/** What is called below /connections/desktop/. */
const sources: Source[] = [
  { id: 'google', name: 'Google Drive', perDevice: true },
  { id: 'gmail', name: 'Gmail', perDevice: true },
  { id: 'linear', name: 'Linear' },
  { id: 'clickup', name: 'ClickUp' },
  { id: 'bitbucket', name: 'Bitbucket' },
  { id: 'frameio', name: 'Frame.io' },
];

function sourceRoutes(steps: BrowserSteps, { id, name, perDevice }: Source): Routes {
  const path = `POST /api/v1/connections/desktop/${id}`;
  const start = steps.start(id, { name, perDevice, accept: (account) => connect(account, id) });
  return {
    [`${path}/authorize`]: start,
    ...(id === 'google' && { [`${path}/picker`]: start }),
    [`${path}/operation`]: steps.operation,
    [`${path}/status`](call) {
      steps.checkDevice({ perDevice }, call);
      return call.account.connections?.[id] ?? { connected: false };
    },
    [`${path}/disconnect`](call) {
      check(call.data.confirm === true, 'confirmation_required');
      steps.checkDevice({ perDevice }, call);
      delete call.account.connections?.[id];
      return {};
    },
  };
}

export const desktopRoutes = (steps: BrowserSteps): Routes =>
  Object.assign({}, ...sources.map((source) => sourceRoutes(steps, source))) as Routes;

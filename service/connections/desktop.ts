/*
 * Builds the routes below /connections/desktop/ from a table of sources. Browser steps set up a
 * connection and pick files, and the entries of `cloudOperations` then work on the account's
 * stored connection. For the listed sources a device check and a connection check come before each
 * operation; websites skip both. Everything is read through `connectionsOf`, so scopes whose
 * set-up time has passed are up to date.
 */
import type { CloudProvider } from '../../app/lib/contracts/sources/desktop-connections.js';
import { check, route, type Call, type Routes } from '../http.js';
import type { Account } from '../store.js';
import type { BrowserSteps, Choices } from './browser-steps.js';
import { googleFiles } from './cloud-platforms.js';
import { cloudOperations, grantFiles, settled } from './cloud.js';
import { connect } from './connected.js';

interface Source {
  id: CloudProvider;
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

/**
 * Stores the empty record on the account when there is none, so that what handlers add to it isn't
 * lost.
 */
const connectionsOf = (account: Account) => settled((account.connections ??= {}));

const fileChoice = googleFiles
  .map(({ id, name }) => `<label><input type="checkbox" name="file" value="${id}"> ${name}</label>`)
  .join('');

/**
 * Asked until at least one file is ticked. A `decision` without a file means that the form was
 * sent empty, which brings the alert; on the first opening neither is there.
 */
function askFiles(chosen: Choices): string | undefined {
  if (chosen.has('file')) return undefined;
  const isMissing = chosen.has('decision');
  return `${isMissing ? '<p role="alert"><b>Choose at least one file.</b></p>' : ''}${fileChoice}`;
}

function pickFiles(account: Account, chosen: Choices) {
  const files = chosen.getAll('file');
  // Looked up again on acceptance, since the source may have been disconnected while the page was
  // open.
  const google = connectionsOf(account).google;
  check(google?.connected, 'source_permission_required', 409);
  // When the step is accepted without any file answered, the first one is granted.
  grantFiles(google, files.length ? files : [googleFiles[0]!.id]);
  return { status: 'selected', selection: { subscription: 'active' } };
}

function operationRoutes(id: CloudProvider, before: (call: Call) => void): Routes {
  return Object.fromEntries(
    Object.entries(cloudOperations).map(([operation, perform]) => [
      `POST /api/v1/connections/desktop/${id}/${operation}`,
      (call: Call) => {
        // Runs first and may throw, in which case the operation changes nothing.
        before(call);
        // For websites this creates the connection on first use; for the others `before` has made
        // sure that there is one.
        return perform((connectionsOf(call.account)[id] ??= {}), id, call.data);
      },
    ]),
  ) as Routes;
}

function sourceRoutes(steps: BrowserSteps, { id, name, perDevice }: Source): Routes {
  const path = `POST /api/v1/connections/desktop/${id}` as const;
  return {
    ...operationRoutes(id, (call) => {
      steps.checkDevice({ perDevice }, call);
      check(connectionsOf(call.account)[id]?.connected, 'source_permission_required', 409);
    }),
    ...route(`${path}/authorize`, steps.start(id, { name, perDevice, accept: (account) => connect(account, id) })),
    ...(id === 'google' &&
      route(
        `${path}/picker`,
        steps.start(id, {
          ...{ name, perDevice },
          ask: (_, chosen) => askFiles(chosen),
          accept: pickFiles,
        }),
      )),
    ...route(`${path}/operation`, steps.operation),
    ...route(`${path}/status`, (call) => {
      // Replaces the `status` route made by `operationRoutes`, because the later spread wins. It
      // leaves out the connection check, so an unconnected source gets an answer instead of a 409.
      steps.checkDevice({ perDevice }, call);
      return cloudOperations.status!(connectionsOf(call.account)[id] ?? { connected: false }, id, call.data);
    }),
    ...route(`${path}/disconnect`, (call) => {
      // Only a literal true counts, checked before the device.
      check(call.data.confirm === true, 'confirmation_required');
      steps.checkDevice({ perDevice }, call);
      // What is written there is heard no more; nothing else is left of it.
      connectionsOf(call.account)[id] = { connected: false };
      return {};
    }),
  };
}

export const desktopRoutes = (steps: BrowserSteps): Routes => ({
  ...(Object.assign({}, ...sources.map((source) => sourceRoutes(steps, source))) as Routes),
  // Websites need nobody's permission.
  ...operationRoutes('websub', () => {}),
});

/*
 * Keeps the connections to subscribed sources: what was chosen, how far its set-up has come, and
 * whether something written at an address is heard. The operations change a connection in place
 * and answer the desktop, and `silenceAt` later decides by the same object. Setting up needs no
 * timer: `add` stores a moment and an outcome, and `settled` applies them once that moment has
 * passed. Code that goes by a scope's state therefore has to pass the connections through
 * `settled` first.
 */
import type { Connection } from '../../app/lib/contracts/sources/connections-state.js';
import type {
  CloudFile,
  CloudProvider,
  DesktopConnectionAnswers,
  DesktopOperation,
  ReceivingScope,
} from '../../app/lib/contracts/sources/desktop-connections.js';
import { check } from '../http.js';
import { googleFiles, linearTeams, nameOf, paged, selectionsOf } from './cloud-platforms.js';

interface Scope extends ReceivingScope {
  /** Until then it is being set up; what comes of it then. */
  settles?: { at: number; as: string };
}

interface CloudConnection extends Connection {
  /**
   * Absent and empty differ: without the list `silenceAt` takes everything as chosen, with an
   * empty one nothing.
   */
  scopes?: Scope[];
  /**
   * Where this list exists, even empty, `silenceAt` goes by it and not by `scopes`.
   */
  files?: CloudFile[];
}

/** By platform. */
export type CloudConnections = Record<string, CloudConnection>;

/**
 * Milliseconds from `add` until the scope takes its outcome.
 */
const settingUp = 2000;

/** What a platform's connection begins with, on top of what all have. */
export function newCloudConnection(provider: string, email: string): CloudConnection {
  // `connect` puts an earlier live connection on top of these values, so they don't reset choices
  // already made.
  switch (provider) {
    case 'google':
      return { files: [] };
    case 'gmail':
      return { email, ready: true, reauthorize: false, history_gap: false };
    case 'linear':
    case 'clickup':
      return { comments: true, status_updates: true, scopes: [] };
    case 'bitbucket':
      return { comments: true, scopes: [] };
    case 'frameio':
      return { comments: true, project_selection: true, auto_subscribe: false, scopes: [] };
    default:
      return {};
  }
}

/** As the desktop sees them now: what was being set up may have become ready. */
export function settled(connections: CloudConnections): CloudConnections {
  // Changes the scopes in place and hands back the same object, so callers may go on to modify the
  // account's own data through it.
  for (const { scopes = [] } of Object.values(connections)) {
    for (const scope of scopes) {
      // With `at` 12000, a reading at 11999 leaves the scope as it is, and one at 12000 settles
      // it.
      if (!scope.settles || scope.settles.at > Date.now()) continue;
      scope.state = scope.settles.as;
      // Were this kept, each later reading would set the state again and undo a pause.
      delete scope.settles;
    }
  }
  return connections;
}

/** Sources that the service subscribes to. The operations are those below /api/v1/connections/desktop/PROVIDER/. */
export const cloudOperations: {
  [Operation in DesktopOperation]?: (
    connection: CloudConnection,
    provider: CloudProvider,
    data: any,
  ) => DesktopConnectionAnswers[Operation];
} = {
  settings(connection, provider, { group, enabled }) {
    check(typeof enabled === 'boolean', 'invalid_settings');
    // Gmail has a single switch and no groups, so `group` is not looked at, and `ready` follows
    // `enabled`.
    if (provider === 'gmail') Object.assign(connection, { enabled, ready: enabled });
    else if (group === 'comments') connection.comments = enabled;
    else if (group === 'status') connection.status_updates = enabled;
    else check(false, 'invalid_settings');
    return {};
  },
  files: ({ files = [] }) => ({ files }),
  teams(_, provider, { cursor }) {
    check(provider === 'linear', 'not_found', 404);
    const { rows: teams, next } = paged(linearTeams, cursor);
    return { teams, next };
  },
  selections(_, provider, data) {
    const page = selectionsOf(provider, data);
    check(page, 'source_permission_required', 404);
    return page;
  },
  add(connection, provider, data) {
    // Both helpers throw on unusable data, before the connection is touched.
    const wanted = provider === 'websub' ? website(data) : resource(provider, data);
    const scopes = (connection.scopes ??= []);
    const known = scopes.find((scope) => placeOf(scope) === placeOf(wanted));
    // Adding the same place again succeeds without a second entry; only a failed one is replaced.
    if (known && known.state !== 'failed') return {};
    // A site that is called unsteady refuses the first time.
    const refuses = !known && wanted.url?.includes('unsteady');
    // This makes a new array without the failed entry. The push below has to go through
    // `connection.scopes`, as `scopes` still refers to the old one.
    connection.scopes = scopes.filter((scope) => scope !== known);
    connection.scopes.push({
      ...wanted,
      ...{ id: crypto.randomUUID(), state: 'creating' },
      settles: { at: Date.now() + settingUp, as: refuses ? 'failed' : 'live' },
    });
    return {};
  },
  // The caller names a scope by `id` or a file by `file`; the one left out matches nothing. An
  // unknown id is no error, and a list that doesn't exist stays absent.
  remove(connection, _, { id, file }) {
    connection.scopes = connection.scopes?.filter((scope) => scope.id !== id);
    connection.files = connection.files?.filter((granted) => granted.id !== file);
    return {};
  },
  pause({ scopes = [] }, _, { id, paused }) {
    check(typeof paused === 'boolean', 'invalid_settings');
    const scope = scopes.find((one) => one.id === id);
    if (scope) scope.state = paused ? 'paused' : 'live';
    return {};
  },
  status: (connection, provider) =>
    provider === 'google' || provider === 'gmail' ? connection : { scopes: connection.scopes ?? [] },
};

/**
 * Identity of a scope without its name, so a renamed source is still the same one. Missing parts
 * become empty text: a Linear team 't1' gives ',t1,,,'.
 */
const placeOf = ({ url, team_id, account_id, workspace_id, resource_id }: Partial<Scope>) =>
  [url, team_id, account_id, workspace_id, resource_id].join();

type Wanted = Omit<Scope, 'id' | 'state'>;

function website({ url }: { url?: unknown }): Wanted {
  const valid = typeof url === 'string' && url.startsWith('https://') && URL.canParse(url);
  check(valid, 'websub_url_invalid');
  const { href, hostname, pathname } = new URL(url);
  check(!hostname.includes('silent'), 'websub_feed_invalid');
  // `href` is the normalized form, so two spellings of a host in different case count as one
  // place. The name drops a final slash: the path '/feed/' shows as '/feed', and '/' vanishes.
  return { url: href, name: hostname + pathname.replace(/\/$/, '') };
}

function resource(provider: CloudProvider, data: Record<string, any>): Wanted {
  const { url, team_id, workspace_id, resource_id, account_id } = data;
  if (provider === 'linear') {
    // An issue link ending in GRD-7 yields the key 'GRD'. Without a match `key` is undefined and
    // no team is found; a given `team_id` takes precedence over the link.
    const [, key] = /^https:\/\/linear\.app\/[^/]+\/issue\/([A-Z]+)-\d+/.exec(String(url)) ?? [];
    const team = linearTeams.find((one) => (team_id ? one.id === team_id : one.key === key));
    check(team, url ? 'source_locator_invalid' : 'source_permission_required');
    return { team_id: team.id, name: team.name };
  }
  if (provider === 'frameio' && url) {
    // `address` ends with the file's id, cutting off whatever follows, such as a query. `covers`
    // compares by prefix, so a longer stored address would miss comments.
    const [address, file] = /^https:\/\/next\.frame\.io\/project\/[\w-]+\/view\/([\w-]+)/.exec(String(url)) ?? [];
    check(address, 'source_locator_invalid');
    return { url: address, name: file! };
  }
  const name = nameOf(provider, data);
  // Bitbucket alone may come without a `resource_id`, which then means the whole workspace.
  check(name && (resource_id || provider === 'bitbucket'), 'source_permission_required');
  return {
    ...{ name, workspace_id },
    ...(resource_id ? { resource_id } : { whole_workspace: true }),
    ...(provider === 'frameio' && { account_id, whole_project: true }),
  };
}

/** The user's choice on Google's page. */
export function grantFiles(connection: CloudConnection, ids: readonly string[]) {
  // Adds to earlier grants instead of replacing them. A file chosen again is taken out of `others`
  // first, so it appears once, and ids that `googleFiles` doesn't know are dropped.
  const chosen = googleFiles.filter(({ id }) => ids.includes(id));
  const others = (connection.files ?? []).filter(({ id }) => !ids.includes(id));
  connection.files = [...others, ...chosen];
}

/**
 * Why nobody hears of what is written there, or ''. A platform that was never connected sends as it likes, so that
 * feedback can be tried without any set-up.
 */
export function silenceAt(connections: CloudConnections, provider: string, url: string): string {
  const connection = settled(connections)[provider];
  if (!connection) return '';
  // Compared with false on purpose of the websub connection, which `desktop.ts` creates without a
  // `connected` field and which must pass.
  if (connection.connected === false) return 'the platform was disconnected under Integrations';
  const { scopes, files, comments = true } = connection;
  if (!comments) return 'comments are switched off under Integrations';
  // Files are recognized by their id after '/d/'. Among scopes, one that is still being set up,
  // has failed or is paused doesn't count.
  const isChosen = files
    ? files.some(({ id }) => url.includes(`/d/${id}`))
    : !scopes || scopes.some((scope) => scope.state === 'live' && covers(scope, url));
  return isChosen ? '' : 'it isn’t among what was chosen under Integrations';
}

function covers({ url: own, team_id, workspace_id, resource_id, whole_workspace }: Scope, url: string): boolean {
  const { pathname } = new URL(url);
  if (own) return url.startsWith(own);
  // The hyphen closes the key: 'GRD' covers GRD-7 but not GRDN-7. The slash after `workspace_id`
  // below does the same for workspaces.
  if (team_id) return pathname.includes(`/issue/${linearTeams.find(({ id }) => id === team_id)?.key}-`);
  if (whole_workspace) return pathname.startsWith(`/${workspace_id}/`);
  return pathname.split('/').includes(resource_id!);
}

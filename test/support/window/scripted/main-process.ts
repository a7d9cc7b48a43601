/*
 * Answers the page's bridge requests from scripted data and gives a test the handles to change
 * those answers while the page runs. A request is recorded, waits if the login is still being
 * checked, finds its reply in `answers`, may be held back, and goes out as a clone. Service calls
 * arrive through `api`, which tries overrides, events, runtimes and the other fixtures in turn.
 * The status and the connections snapshot are shared by several replies, so a change made by one
 * request shows in later answers.
 */
import { requestNames, type TavirnBridge } from '../../../../app/window-bridge/requests.js';
import type { AppChange, ChangeType } from '../../../../app/lib/contracts/app-change.js';
import type { ConnectionsState } from '../../../../app/lib/contracts/sources/connections-state.js';
import type { DesktopStatus } from '../../../../app/lib/contracts/desktop-status.js';
import type { Preferences } from '../../../../app/lib/contracts/preferences.js';
import * as data from './account-data.js';
import { integration, pluginDiagnostics, scriptedAgents } from './agent-data.js';
import { scriptedClouds } from './cloud-data.js';
import { scriptedConnections } from './connection-data.js';
import { eventDetail, eventPage } from './event-data.js';
import { scriptedReminders } from './reminder-data.js';
import { scriptedReceiverApp } from './receiver-app.js';
import { scriptedRelationships } from './relationship-data.js';
import { scriptedReviews } from './review-data.js';
import { newAccount, windowStates, type WindowStateName } from './states.js';

export interface ScriptedMain {
  tavirn: TavirnBridge;
  /** Every request so far, with its arguments. */
  calls: [name: string, ...args: unknown[]][];
  status: DesktopStatus;
  /** Changes the status as the main process would, with a hint. */
  update(patch: object): void;
  publish(type: ChangeType, entityId?: string): void;
  relationships: ReturnType<typeof scriptedRelationships>;
  connections: ReturnType<typeof scriptedConnections>;
  reminders: ReturnType<typeof scriptedReminders>;
  reviews: ReturnType<typeof scriptedReviews>;
  /** The service can do more from its next answer on. */
  offer(capabilities: object): void;
  /** Replaces the answers of a request; a code makes it fail the way the real bridge does. */
  answer(name: string, reply: (...args: any[]) => unknown): void;
  /** The same for the calls of the service whose address has this part. */
  answerPath(part: string, reply: () => unknown): void;
  /**
   * The next request that has this part as JSON gets its answer only with `release`, or then fails with the code. What
   * it answers is settled when it is asked.
   */
  hold(part: string, code?: string): Held;
}

/**
 * `asked` turns true once a request has been caught, so a test can wait for that before it calls
 * `release`.
 */
export interface Held {
  asked: boolean;
  release(): void;
}

/**
 * These wait while the login is being checked; other requests, such as `status` and `preferences`,
 * are answered at once.
 */
const needsLogin = ['api', 'account', 'accountAvatar', 'agentRules', 'browserReviews', 'relationships'];

/** Stands in for the main process, so that the page runs in a plain browser. */
export function scriptedMain(state: WindowStateName = 'home', preferences: Partial<Preferences> = {}): ScriptedMain {
  const answers = new Map<string, (...args: any[]) => unknown>();
  const paths = new Map<string, () => unknown>();
  const listeners = new Set<(change: AppChange) => void>();
  const calls: ScriptedMain['calls'] = [];
  const isNew = state === 'quickstart';
  // Passing undefined lets the default amount of feedback apply, while 0 gives a new account an
  // empty history.
  const relationships = scriptedRelationships(isNew ? 0 : undefined);
  const reminders = scriptedReminders();
  const reviews = scriptedReviews(isNew);
  const agents = scriptedAgents();
  // Cloned because the receiver apps write into it; otherwise one scripted main process would
  // change the fixture for the next.
  const snapshot: ConnectionsState = isNew ? {} : structuredClone(data.snapshot);
  const clouds = scriptedClouds(snapshot);
  // Both apps write to this same snapshot, so linking one shows up in the next answer of
  // `/api/v1/state`.
  const receiverApps = { feishu: scriptedReceiverApp('feishu', snapshot), lark: scriptedReceiverApp('lark', snapshot) };
  const connections = scriptedConnections(snapshot);
  let sequence = 0;
  /** What has to wait until the login is confirmed. */
  const waiting: (() => void)[] = [];
  let status = withPreferences(windowStates[state], preferences);

  function publish(type: ChangeType, entityId?: string) {
    // The maintenance state has no `changeScope`, hence the check and the empty scope.
    const scope = 'changeScope' in status ? status.changeScope : '';
    const change = { version: 1, type, scope, streamId: 'scripted', sequence: ++sequence, entityId } as const;
    for (const listener of listeners) listener(change);
  }

  const isChecking = () => 'loginChecking' in status && status.loginChecking;

  function update(patch: object) {
    status = { ...status, ...patch };
    // Runs after the status is merged, since the check reads the new one. `splice(0)` empties the
    // list while handing it over, so no request is resumed twice. The resumed requests continue
    // only after the current code has finished, so the change below is published first.
    if (!isChecking()) waiting.splice(0).forEach((goOn) => goOn());
    publish('receiver.changed');
  }

  // Built once, but the snapshot is held by reference and therefore stays current.
  const endpoints: Record<string, unknown> = {
    '/api/v1/state': snapshot,
    '/api/v1/capabilities': data.capabilities,
    '/api/v1/usage': isNew ? { ...data.usage, usage: { events: 0 } } : data.usage,
  };

  function api(address: string, input?: Record<string, any>) {
    // Overrides come before everything else and are compared with the whole address, query
    // included. If several parts match, the one that was added first wins.
    const own = [...paths].find(([part]) => address.includes(part));
    if (own) return own[1]();
    // The base only serves to parse a relative address; nothing is fetched from it.
    const { pathname, searchParams } = new URL(address, 'https://tavirn.example');
    const event = /^\/api\/v1\/events\/(.+)$/.exec(pathname)?.[1];
    // Ids such as `signal:…` can arrive percent-encoded in the path, so they are decoded before
    // the lookup.
    if (event) return eventDetail(decodeURIComponent(event)) ?? fail('event_not_found');
    if (pathname === '/api/v1/events') return isNew ? { items: [], total: 0, next: null } : eventPage(searchParams);
    if (pathname === '/api/v1/runtimes') {
      // The whole list follows every change of an installation.
      return input!.action === 'update' && 'runtimes' in status ? status.runtimes : agents(input!);
    }
    // Each source passes a path on by answering null or undefined, so the order decides who
    // answers, and `fail` is reached only when none does.
    return (
      clouds.api(pathname, input) ??
      endpoints[pathname] ??
      connections.answer(pathname, searchParams, input) ??
      fail('not_found')
    );
  }

  const given: { [Name in keyof TavirnBridge]?: (...args: any[]) => unknown } = {
    status: () => status,
    refreshStatus: () => status,
    startupStatus: () => 'keychain',
    api,
    account: () => ({ ...data.account, locale: status.locale }),
    accountAvatar: () => '',
    agentRules: () => (isNew ? { revision: 1, providers: [], rules: {} } : data.rules),
    relationships: relationships.answer,
    notifications: reminders.answer,
    feishuSetup: receiverApps.feishu.answer,
    larkSetup: receiverApps.lark.answer,
    agentIntegration: ({ action }) => (action === 'diagnostics' ? pluginDiagnostics : integration),
    browserReviews: reviews.answer,
    // Besides storing the patch, this recomputes the locale and tells the listeners, so a page
    // that follows changes learns of it as well as the caller.
    preferences(patch: Partial<Preferences>) {
      status = withPreferences(status, patch);
      publish('preferences.changed');
      return status.preferences;
    },
    official() {
      update({ pairing: true });
      return { pending: true };
    },
    // Replaces the whole status but keeps the preferences chosen so far. No change is published
    // here, so the page has to ask for the status again.
    connect() {
      status = withPreferences(newAccount, status.preferences);
      return { capabilities: data.capabilities };
    },
    quit: () => ({ quitting: true }),
    openURL: (url: string) => clouds.opened(url),
    copy: () => ({ ok: true }),
    // This is the request named `update`; the calls inside `official`, `start` and `stop` reach
    // the function above, not this entry.
    update: () => ({ state: 'idle', manual: true, message: '当前版本已是最新。' }),
    storage: () => data.storage,
    logs: () => ({ items: data.logs, total: data.logs.length, pageBytes: 420, bytes: 420, pageToken: 'token-1' }),
    exportLogs: () => ({ ok: true, bytes: 420 }),
    clearEventHistory: () => ({ ok: true }),
    // The assignment is also the reply, so the page receives the signed-out status directly.
    disconnect: () => (status = withPreferences(windowStates.signin, status.preferences)),
    clearCredentials: () => (status = withPreferences(windowStates.signin, status.preferences)),
    recoverCredentials: () => ({ ready: false }),
    recoverPreferences: () => ({ ready: false }),
    start: () =>
      update({ running: true, paused: false, starting: false, stoppedByUser: false, pushState: 'connected' }),
    stop: () => update({ running: false, paused: true, stoppedByUser: true, pushState: 'paused' }),
  };
  for (const [name, reply] of Object.entries(given)) answers.set(name, reply);
  // These two must follow the loop, because the later `set` replaces the usual reply. The first
  // promise never settles, which leaves the page waiting at startup.
  if (state === 'startup') answers.set('status', () => new Promise(() => {}));
  if (state === 'startup-failed') answers.set('status', () => fail('desktop_startup_failed'));

  const holds = new Map<string, Held & { code?: string; released: Promise<void> }>();

  async function held(call: ScriptedMain['calls'][number], answer: () => unknown): Promise<unknown> {
    const json = JSON.stringify(call);
    // The name and arguments are searched as one JSON text, so a part such as `"action":"list"`
    // can pick out a single kind of call. The oldest matching hold is used.
    const [part = '', hold] = [...holds].find(([one]) => json.includes(one)) ?? [];
    if (!hold) return answer();
    // Removed before any waiting, so a second request of the same kind passes freely.
    holds.delete(part);
    hold.asked = true;
    // Cloned at once, because the reply may be a live object that changes before the release. With
    // a code, the reply is not run at all, so it has no side effects.
    const settled = hold.code ? undefined : structuredClone(await answer());
    await hold.released;
    return hold.code ? fail(hold.code) : settled;
  }

  const request =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args]);
      // Comes after the recording and before the hold: a waiting request is already in `calls`,
      // but no hold counts it as asked yet.
      if (isChecking() && needsLogin.includes(name)) await new Promise<void>((goOn) => waiting.push(goOn));
      // Looked up after the wait, so an answer replaced in the meantime is the one that counts.
      const reply = answers.get(name) ?? (() => fail('unknown_request'));
      try {
        // Like Electron's own messaging, this hands over a copy, so the page cannot change the
        // scripted data through a reply.
        return structuredClone(await held([name, ...args], () => reply(...args)));
      } catch (error) {
        // Electron wraps an error from the main process in this wording, so the page has to find
        // the code inside the message, as it would in the app.
        throw new Error(`Error invoking remote method 'tavirn:${name}': Error: ${(error as Error).message}`, {
          cause: error,
        });
      }
    };

  // Every known request name gets a function, even without a scripted reply; calling such a one
  // fails with `unknown_request`.
  const tavirn = {
    ...Object.fromEntries(requestNames.map((name) => [name, request(name)])),
    onChanged(listener: (change: AppChange) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } as unknown as TavirnBridge;

  return {
    tavirn,
    calls,
    relationships,
    connections,
    reminders,
    reviews,
    offer(capabilities) {
      // Starts from the fixture each time, so a second offer replaces the first instead of adding
      // to it.
      endpoints['/api/v1/capabilities'] = { ...data.capabilities, ...capabilities };
    },
    // A getter, because `status` is reassigned on each change; a plain property would keep the
    // first value.
    get status() {
      return status;
    },
    update,
    publish,
    answer: (name, reply) => void answers.set(name, reply),
    answerPath: (part, reply) => void paths.set(part, reply),
    hold(part, code) {
      // The promise runs its callback immediately, so `release` is already the real resolver when
      // the object below is built.
      let release = () => {};
      const released = new Promise<void>((done) => (release = done));
      const hold = { code, released, release, asked: false };
      holds.set(part, hold);
      return hold;
    },
  };
}

/**
 * The return type `never` lets calls stand at the end of a `??` chain without widening the result.
 */
export function fail(code: string): never {
  throw new Error(code);
}

/**
 * Makes a new object, so the shared entries of `windowStates` stay as they are. A preferred locale
 * other than zh-CN gives `en`.
 */
function withPreferences(status: DesktopStatus, patch: Partial<Preferences>): DesktopStatus {
  const preferences = { ...status.preferences, ...patch };
  return { ...status, preferences, locale: preferences.locale === 'zh-CN' ? 'zh-CN' : 'en' };
}

/*
 * Puts together website reviews and the check for the browser extension that they rely on. The
 * window's requests and the agents' calls meet in one review service, which checks readiness,
 * keeps track of conversations and wakes the receiver through the functions given here. The
 * browser check runs beside it with its own listener and is stopped when the account connects anew
 * or is cleared. Both report changes through published events.
 */
import { join } from 'node:path';
import { createBrowserExtensionCheck } from '../../lib/application/sources/reviews/browser-check.js';
import { createBrowserReviews } from '../../lib/application/sources/reviews/browser-reviews.js';
import { createReviewReadiness } from '../../lib/application/sources/reviews/review-readiness.js';
import { createScreenshotClient } from '../../lib/clients/reception/signal-screenshot.js';
import { systemTimers } from '../../lib/contracts/time.js';
import { authorizationProof, createAuthorizationListener } from '../../lib/host/account/authorization-listener.js';
import { createFileMemory } from '../../lib/host/file-memory.js';
import { readRegularJSON } from '../../lib/host/openclaw/setup/plugin-plan.js';
import { agentsRepository } from '../../lib/repositories/agents-sqlite.js';
import { domainFile } from '../../lib/repositories/storage/index.js';
import type { RequestHandlers } from '../../window-bridge/registry.js';
import type { Source, SourceNeeds } from './needs.js';

/** Websites that people review for a conversation. */
export function composeReviews(needs: SourceNeeds) {
  const { ground, accounts, storage, artifacts, reception, runtimes, desktop } = needs;
  const { operations, places, publish } = ground;
  const { receiver, commands } = reception;

  const checkReadiness = createReviewReadiness({
    native: {
      // Looked up through runtimes at the time of the call, because the runtimes are built later
      // than this source.
      installedVersion: (manifest) => runtimes.conversations.pluginVersion(manifest),
      check: (...conversation) => runtimes.conversations.check(...conversation),
    },
    openclaw: {
      // Reads package.json from the OpenClaw directory on each call, so a plugin updated while the
      // application runs is noticed.
      async pluginVersion() {
        const { version } = await readRegularJSON(join(places.openClawDirectory(), 'package.json'));
        return String(version);
      },
      checkSession: commands.checkSession,
    },
  });
  // Shared by all calls of ensure below. It holds no value, only what it needs to decide whether
  // the write must run.
  const stored = createFileMemory<void>();
  const reviews = createBrowserReviews({
    captureAccount: storage.domainContext,
    context: artifacts.callbackContext,
    // Reads may be many at once; the others wait for the calls of other agents.
    command: (name, task) =>
      name === 'review-read' ? operations.run(name, {}, task) : ground.withPluginCallback(name, task),
    device: accounts.routes.ensure,
    receptionError: receiver.reviewReceptionError,
    // The account is read anew for each preflight. The agent comes last in the object, so the
    // selected OpenClaw executable wins over a field of the same name in the account.
    preflight: (target, calling) =>
      checkReadiness({ ...accounts.account.require(), agent: runtimes.agent }, target, calling),
    conversations: {
      find: ({ statePath, owner }, id) => agentsRepository.conversation(statePath, owner.deviceId, id),
      // The ids are joined in the order given, so 'a,b' and 'b,a' are different keys. Together
      // with the agents file, the key tells the file memory whether these conversations still have
      // to be stored. An empty list returns early and touches nothing.
      ensure({ statePath, owner }, conversations) {
        if (conversations.length === 0) return;
        const ids = conversations.map(({ id }) => id).join();
        stored([domainFile(statePath, 'agents')], ids, () =>
          agentsRepository.ensureConversations(statePath, owner.deviceId, conversations),
        );
      },
    },
    screenshot: createScreenshotClient({ fetcher: ground.platformFetch }),
    // Does nothing while the receiver has no bridge.
    wake: () => receiver.bridge?.wakeReviews(),
    // Two events, because a review shows up both among the relationships and in the collaboration
    // view.
    changed() {
      publish('relationships.changed');
      publish('collaboration.changed');
    },
  });
  const browser = createBrowserExtensionCheck({
    context: storage.domainContext,
    // A function rather than a finished listener, so none is opened until a check asks for it.
    listener: () => createAuthorizationListener({ log: ground.log }),
    // Only the state of the proof is used here; the rest of it is dropped.
    newState: () => authorizationProof().state,
    open: (address) => desktop.openURL(address),
    changed: () => publish('collaboration.changed'),
    timers: systemTimers,
  });
  // A running check belongs to the account it was started for, so both a new connection and a
  // cleared account end it.
  accounts.follow({ connecting: browser.stop, cleared: browser.stop });

  return {
    list: reviews.list,
    /** What agents ask. */
    plugin: reviews.plugin,
    /** Nobody waits for the browser any more. */
    endBrowserCheck: browser.stop,
    requests: {
      // The first three kinds of action are picked out by name, and everything else goes to
      // manage. A new action that needs its own handling must be tested before the last line.
      browserReviews(input) {
        if (input.action === 'list') return reviews.list();
        if (input.action === 'create') return reviews.fromConversation(input);
        if (input.action === 'check-browser' || input.action === 'last-check') return browser.check(input.action);
        return reviews.manage(input);
      },
    } satisfies Partial<RequestHandlers>,
  } satisfies Source & Record<string, unknown>;
}

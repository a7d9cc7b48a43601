/*
 * Connects the two document brands to the rest of the application, giving each its own receiver
 * and its own receiver app. Both brands share one reconfiguration, which drains and restarts the
 * main receiver when an app changes. Agents reach documents through a separate object per call,
 * which remembers what it located so that the brand's receiver can track it. The service's
 * capabilities decide which receivers start, but stopping covers both.
 */
import type { ArtifactPlatforms } from '../../lib/application/artifacts/artifact-resolution.js';
import { createPlatformReconfiguration } from '../../lib/application/sources/feishu/platform-reconfiguration.js';
import { createFeishuReferenceReceiver } from '../../lib/application/sources/feishu/reference-receiver.js';
import { createSocketConnector } from '../../lib/clients/sources/feishu/event-socket.js';
import { createLocalFeishuAPI } from '../../lib/clients/sources/feishu/open-api.js';
import { eventArtifact, resolveFeishuArtifact } from '../../lib/clients/sources/feishu/documents.js';
import type { FullStatus } from '../../lib/contracts/desktop-status.js';
import type { Frozen, PlatformApp, ProfileView } from '../../lib/contracts/profile.js';
import { createSteadyClock, systemTimers } from '../../lib/contracts/time.js';
import type { FeishuObject } from '../../lib/domain/sources/feishu/documents.js';
import { larkProvider, type DocumentProvider } from '../../lib/domain/sources/feishu/provider.js';
import { assertSecureStorage } from '../../lib/host/secure-storage.js';
import { createSourceState, sourceStateFile } from '../../lib/host/sources/source-state.js';
import { cancelledBy } from '../../lib/infrastructure/http.js';
import { agentFor } from '../../lib/infrastructure/network.js';
import { captureCollaborationSignals } from '../../lib/repositories/reception/signal-inbox.js';
import type { Source, SourceNeeds } from './needs.js';
import { composeReceiverApp } from './feishu/receiver-app.js';

/**
 * Log texts by event status. A status that isn't listed gets the general text in onEvent.
 */
const messages: Readonly<Record<string, string>> = {
  queued: '收到评论通知，已保存到本机',
  submitted: '评论引用已上报并匹配产物关联',
  awaiting_binding: '评论引用已上报，等待产物关联原对话',
  ignored: '评论通知未满足当前应用的交办条件',
  invalid: '评论通知格式无法识别',
  retrying: '评论引用上报失败，将自动重试',
};

/** Documents on Feishu and Lark, which the user's own app reads. */
export function composeFeishu(needs: SourceNeeds) {
  const { ground, accounts, reception, coordination } = needs;
  const { places, publish, operations, platformFetch, secureStorage } = ground;
  const { receiver } = reception;

  // The owner must already have this brand's app: the assertion only satisfies the type checker.
  // With a signal, requests go through a fetch tied to it; without one they use the plain platform
  // fetch.
  const apiFor = (owner: Pick<ProfileView, DocumentProvider>, provider: DocumentProvider, signal?: AbortSignal) =>
    createLocalFeishuAPI(owner[provider]!, signal ? cancelledBy(signal, platformFetch) : platformFetch, provider);

  const createReceiver = (provider: DocumentProvider) =>
    createFeishuReferenceReceiver({
      provider,
      ...createSourceState({
        // The brand is part of what names the file, so each receiver asks for its own state even
        // though both belong to the same account.
        file: (owner) => sourceStateFile(places.root(), owner, 'reference', provider),
        secureStorage,
        available: () => assertSecureStorage(secureStorage, ground.platform),
        invalidVersion: 'feishu_local_state_version',
        log: ground.log,
      }),
      getProfile: needs.watched,
      send: accounts.authenticatedRequest,
      connectSocket: createSocketConnector(platformFetch, agentFor(ground.platformAddress(larkProvider(provider).api))),
      apiFor: (owner, signal) => apiFor(owner, provider, signal),
      // Read on each call instead of once during composition, so capabilities that the receiver
      // learns later still count. Only version 1 is accepted.
      supportsBindings: () => receiver.deviceCapabilities?.artifactBindingsVersion === 1,
      // The window is told only when the capture reports more than zero signals. A result of 0
      // publishes nothing, which avoids a refresh with nothing to show.
      recordUnbound(owner, signal) {
        if (captureCollaborationSignals(places.signalFile(owner), [signal]) > 0) publish('events.changed');
      },
      // The log isn't awaited, so writing it doesn't hold up the event. The error key is added
      // only when there is an error.
      onEvent: ({ status, error }) =>
        void ground.log(provider, messages[status] ?? '评论引用处理未完成', { status, ...(error && { error }) }),
      changed: () => publish('connections.changed', provider),
      timers: systemTimers,
      now: Date.now,
      steady: createSteadyClock(),
    });
  const receivers = { feishu: createReceiver('feishu'), lark: createReceiver('lark') };

  const reconfigure = createPlatformReconfiguration({
    receiving: {
      // A receiver that is still starting counts as running too. Looking at the bridge alone would
      // miss the time before it exists.
      running: () => Boolean(receiver.bridge ?? receiver.starting),
      drain: (lease) => coordination.lifecycle.drainReceiver(lease),
      start: () => receiver.start(false),
    },
    // All four conditions must hold at the moment of the call: connected, not paused, not
    // quitting, and admission open. A missing profile doesn't count as paused, but the connection
    // check still applies.
    canResume: () =>
      accounts.session.state.connected &&
      !ground.profile()?.paused &&
      !ground.quitRequested() &&
      // Whoever closed it starts receiving again.
      !operations.admissionClosed,
  });
  // Both brands get the same reconfigure, because the receiver it drains and starts is one they
  // share.
  const compose = (provider: DocumentProvider) =>
    composeReceiverApp({ needs, provider, receiver: receivers[provider], reconfigure });
  const apps = { feishu: compose('feishu'), lark: compose('lark') };

  const documents: ArtifactPlatforms['documents'] = ({ owner }, provider) => {
    const api = apiFor(owner, provider);
    // Belongs to one call of documents, so one request's document can't be mixed up with
    // another's.
    let located: FeishuObject | undefined;
    return {
      provider,
      tenant: api.tenant,
      request: api.request,
      locate: async (url) => (located = await resolveFeishuArtifact(api, url)),
      async metadata(kind, token) {
        // What locate found earlier is preferred for tracking. If locate gave object A and this
        // lookup gives B, the receiver tracks A while the caller gets B. Without an earlier
        // locate, B serves for both.
        const found = await eventArtifact(api, kind, token);
        const profile = accounts.account.require();
        await receivers[provider].track(profile, located ?? found);
        return found;
      },
    };
  };

  return {
    apps,
    receivers,
    artifacts: { documents },
    start(capabilities) {
      // Each brand has its own version flag, so a service may allow one without the other. Null
      // capabilities start neither.
      if (capabilities?.feishuReferenceVersion === 1) receivers.feishu.start();
      if (capabilities?.larkReferenceVersion === 1) receivers.lark.start();
    },
    async stop() {
      // Both stops begin together, and the promise resolves only once both receivers have
      // finished.
      await Promise.all([receivers.feishu.stop(), receivers.lark.stop()]);
    },
    status(): Pick<FullStatus, 'localFeishu' | 'localLark'> {
      const profile = ground.profile();
      return { localFeishu: platformApp(profile?.feishu), localLark: platformApp(profile?.lark) };
    },
    requests: { feishuSetup: apps.feishu.request, larkSetup: apps.lark.request },
  } satisfies Source & Record<string, unknown>;
}

const platformApp = (app: Frozen<PlatformApp> | null | undefined) => ({
  configured: Boolean(app),
  appId: app?.appId ?? '',
});

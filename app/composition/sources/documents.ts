/*
 * Gives each of the two brands its own authorization service and its own receiver, and presents
 * them in the shape the application expects of its collections. Setup requests go straight to the
 * matching service, while the configured state is read from the profile each time status is asked
 * for. Nothing is started here, and looking up a document is refused.
 */
import type { ArtifactPlatforms } from '../../lib/application/artifacts/artifact-resolution.js';
import type { FullStatus } from '../../lib/contracts/desktop-status.js';
import { Failure } from '../../lib/contracts/failure.js';
import type { Frozen, PlatformApp } from '../../lib/contracts/profile.js';
import * as standIn from '../../stand-ins/index.js';
import type { RequestHandlers } from '../../window-bridge/registry.js';
import type { Collections, SourceNeeds } from './needs.js';

/** Documents on Feishu and Lark, which the user's own app reads. */
export function composeDocuments({ ground }: SourceNeeds) {
  const feishu = standIn.createPlatformAuthorizationService();
  const lark = standIn.createPlatformAuthorizationService();
  const receivers = {
    feishu: standIn.createFeishuReferenceReceiver(),
    lark: standIn.createFeishuReferenceReceiver(),
  };
  // Throws as soon as it is called, so a caller gets the failure before it holds an object to
  // locate or request with.
  const artifacts: ArtifactPlatforms['documents'] = () => {
    throw new Failure('not_available_yet');
  };

  return {
    feishu,
    lark,
    receivers,
    artifacts,
    start() {},
    async stop() {
      await Promise.all([receivers.feishu.stop(), receivers.lark.stop()]);
    },
    status(): Pick<FullStatus, 'localFeishu' | 'localLark'> {
      const profile = ground.profile();
      return { localFeishu: platformApp(profile?.feishu), localLark: platformApp(profile?.lark) };
    },
    requests: { feishuSetup: feishu.execute, larkSetup: lark.execute } satisfies Partial<RequestHandlers>,
  } satisfies Collections & Record<string, unknown>;
}

/**
 * Null and undefined both give configured false and an empty appId, so callers needn't tell a
 * missing profile from a missing app.
 */
const platformApp = (app: Frozen<PlatformApp> | null | undefined) => ({
  configured: Boolean(app),
  appId: app?.appId ?? '',
});

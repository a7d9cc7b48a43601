import type { RequestHandlers } from '../window-bridge/registry.js';
import type { FullStatus } from '../lib/contracts/desktop-status.js';
import type { Frozen, PlatformApp } from '../lib/contracts/profile.js';
import * as standIn from '../stand-ins/index.js';
import type { Ground } from './ground.js';

interface Dependencies {
  ground: Ground;
}

/** Platforms that this computer watches itself, and website reviews. */
export function composeSources({ ground }: Dependencies) {
  const feishu = standIn.createPlatformAuthorizationService();
  const lark = standIn.createPlatformAuthorizationService();
  const reviews = standIn.createBrowserReviews();

  return {
    /** What watches the platforms while receiving runs. */
    collections: standIn.localCollections,
    feishu,
    lark,
    reviews,
    artifacts: standIn.artifactPlatforms,
    gitlab: standIn.createGitlabConfiguration(),
    /** Whether the address lies under an enabled self-managed GitLab of the account. */
    underEnabledGitlab: (address: string) => Boolean(standIn.gitlabCredentials(ground.profile(), address)?.enabled),
    parseShare: standIn.parseMacShare,
    status(): Pick<FullStatus, 'localFeishu' | 'localLark'> {
      const profile = ground.profile();
      return { localFeishu: platformApp(profile?.feishu), localLark: platformApp(profile?.lark) };
    },
    requests: {
      feishuSetup: feishu.execute,
      larkSetup: lark.execute,
      browserReviews: reviews.manage,
    } satisfies Partial<RequestHandlers>,
  };
}

export type Sources = ReturnType<typeof composeSources>;

const platformApp = (app: Frozen<PlatformApp> | null | undefined) => ({
  configured: Boolean(app),
  appId: app?.appId ?? '',
});

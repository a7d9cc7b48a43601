import { agents } from '../app/lib/domain/runtimes/agents.js';
import type { Routes } from './http.js';
import type { ServiceData, Store } from './store.js';

/** What the service offers. Each feature adds its line when its endpoints stand. */
const offered = {
  apiVersion: 'v1',
  dovraVersion: '0.1.0',
  originService: 'tavirn-local',
  handoffVersion: 2,
  artifactBindingsVersion: 1,
  feedbackVersion: 1,
  onboardingVersion: 1,
  dispatchVersion: 1,
  deviceStateVersion: 1,
  deviceStateReadVersion: 1,
  push: { signalPushVersion: 1 },
  signalPushVersion: 1,
  receivedAckVersion: 2,
  githubSignalVersion: 1,
  githubSignalUpdates: true,
  collaborationSignalVersion: 1,
  gmailSignalsVersion: 1,
  desktopConnectionsVersion: 1,
  workspaceSignalsVersion: 1,
  workspaceSelectionVersion: 1,
  linearTeamScopeVersion: 1,
  batchSourcesVersion: 1,
  googleDocsFeedbackVersion: 3,
  providers: ['linear', 'clickup', 'bitbucket', 'frameio', 'websub'],
  systemShareVersion: 1,
  browserReviewVersion: 1,
  localReviewVersion: 1,
  runtimeRoutingVersion: 1,
  runtimes: ['openclaw', ...Object.keys(agents)],
  gitlabReferenceVersion: 1,
  feishuReferenceVersion: 1,
  larkReferenceVersion: 1,
  githubSignalGroupsVersion: 1,
  connections: {
    github: { available: true, ready: true, sharedInstallations: true, fullSynchronization: true },
    gitee: { available: true },
    gitlab: { available: true },
    notion: { available: true },
    feishu: { available: true },
    lark: { available: true },
  },
};

/** The service's name in signed proofs. */
export const originService = ({ capabilities }: ServiceData): unknown =>
  capabilities.originService ?? offered.originService;

export const capabilityRoutes = ({ data }: Store): Routes => ({
  'GET /api/v1/capabilities': ({ key }) => ({
    ...offered,
    spaceId: data.spaceId,
    deviceCredential: key.credential,
    ...data.capabilities,
  }),
});

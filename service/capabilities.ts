import type { Routes } from './http.js';
import type { Store } from './store.js';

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
  connections: {},
};

export const capabilityRoutes = ({ data }: Store): Routes => ({
  'GET /api/v1/capabilities': ({ key }) => ({
    ...offered,
    spaceId: data.spaceId,
    deviceCredential: key.credential,
    ...data.capabilities,
  }),
});

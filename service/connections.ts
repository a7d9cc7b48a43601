import type { Routes } from './http.js';

/** What a fresh account has connected: nothing yet. */
const snapshot = () => ({
  connections: {},
  repositories: {},
  overrides: {},
  installations: {},
  contacts: {},
  default_contact: '',
  notifications_enabled: false,
  delivery: { mode: 'local' },
});

export const connectionRoutes = (): Routes => ({
  'GET /api/v1/state': snapshot,
  'GET /api/v1/connections': snapshot,
});

import type { EventLink } from '../../app/lib/contracts/artifacts/relationship-views.js';
import { isInMaintenance, type DiagnosticsRequest, type PageName, type WindowState } from './state.js';

/** How one screen leads to another. */
export function createNavigation(state: WindowState) {
  return {
    /** What the navigation does: a page opens at its beginning. */
    openPage(page: PageName) {
      state.page = page;
      state.connection = '';
      state.agentTab = 'connection';
    },
    openEvent(id: string, entryID = '') {
      state.selectedEvent = { id, entryID };
      state.page = 'records';
    },
    /** Feedback on a website lies with its collaboration. */
    openCollaboration(round: string, feedback = '') {
      const revision = state.status.authorizationRevision ?? 0;
      state.collaborationSelection = { revision, id: round, feedback, open: true };
      state.page = 'collaborations';
    },
    openTimelineEntry(entry: EventLink) {
      state.selectedTimelineEntry = entry;
      state.page = 'relationships';
    },
    openDiagnostics({ task = '', result = null, module = '' }: Partial<DiagnosticsRequest> = {}) {
      state.diagnosticsRequest = { task: /^[A-Za-z0-9_-]{1,128}$/.test(task) ? task : '', result, module };
      state.settings = 'diagnostics';
    },
    /** Whether the user can see this page now, so that reading for it is worth while. */
    pageVisible(page: PageName) {
      const { status, settings } = state;
      return (
        document.visibilityState === 'visible' &&
        Boolean(status.connected) &&
        !isInMaintenance(status) &&
        !status.storageRecovery &&
        state.page === page &&
        !settings
      );
    },
  };
}

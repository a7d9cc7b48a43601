/*
 * Plays the linking of a user's own Feishu or Lark app, from the sign-in link to a ready,
 * incomplete or removed source. Each call of `answer` moves a private state on and returns it. A
 * finished step is also written into the connections snapshot shared with the caller, so both
 * views agree.
 */
import type { ConnectionsState, DocumentSource } from '../../../../app/lib/contracts/sources/connections-state.js';
import type { ReceiverAppInput, ReceiverAppState } from '../../../../app/lib/contracts/sources/receiver-apps.js';

/** A code as phones read it: only its looks matter here. */
const qr = `data:image/gif;base64,R0lGODdhAgACAIAAAAAAAP///ywAAAAAAgACAAACAgxeADs=`;

const permissions = ['docs:document.comment:read', 'docx:document:readonly', 'im:message:send_as_bot'];

/**
 * When not ready, only the permission at index 0 is missing, because `ready || index` is false for
 * that one alone; the other two are granted.
 */
function linked(app_id: string, ready: boolean): DocumentSource {
  return {
    app_id,
    display_name: 'Tavirn',
    status: ready ? 'ready' : 'needs_attention',
    permissions_ready: ready,
    permissions: permissions.map((name, index) => ({ name, status: ready || index ? 'granted' : 'missing' })),
    permission_manifest: { scopes: { tenant: permissions, user: [] } },
    last_error: ready ? '' : 'feishu_source_not_ready',
  };
}

/** The user's own app at Feishu or Lark. The secret "incomplete" gives one without its permissions. */
export function scriptedReceiverApp(provider: 'feishu' | 'lark', snapshot: ConnectionsState) {
  // Turns null into undefined, so an app without a source starts unconfigured.
  const source = snapshot[`${provider}_source`] ?? undefined;
  let state: ReceiverAppState = {
    pending: false,
    configured: Boolean(source),
    source,
    documents: {},
    authorizationError: '',
  };

  // The state is copied before the three fields are deleted, so an answer given earlier keeps its
  // link and code while the new one drops them.
  function take(source: DocumentSource | undefined) {
    snapshot[`${provider}_source`] = source;
    state = { ...state, pending: false, configured: Boolean(source), source };
    delete state.verificationURL;
    delete state.expiresAt;
    delete state.qr;
  }

  return {
    answer(input: ReceiverAppInput = { action: 'status' }): ReceiverAppState {
      if (input.action === 'begin') {
        const verificationURL = `https://accounts.example/${provider}`;
        // Uses the real clock, ten minutes ahead, so that the code has not expired whenever the
        // page is opened. An existing source stays linked meanwhile.
        state = { ...state, pending: true, verificationURL, qr, expiresAt: Date.now() + 600_000 };
      }
      if (input.action === 'bind') take(linked(input.appId, input.secret !== 'incomplete'));
      // Needs a source with an app id, so `bind` must have come first unless the snapshot already
      // held one.
      if (input.action === 'verify') take(linked(state.source!.app_id!, true));
      if (input.action === 'disconnect') take(undefined);
      return state;
    },
  };
}

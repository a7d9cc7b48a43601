/*
 * Checks whether the connection shown in the drawer really works, keeping one state per connection
 * id in a map and changing it through checkStep. start asks for a new check, schedule keeps a
 * single timer for it, and look then either asks for the status or lets the check expire. The
 * functions that wait for an answer compare turn afterwards, so an answer meant for an earlier
 * view of the drawer is dropped. Status requests go out only while the prompt was copied and the
 * page is visible; otherwise the timer waits for the expiry alone.
 */
import { computed, onMounted, onUnmounted, shallowReactive, watch, type ComputedRef } from 'vue';
import type {
  ConnectionAction,
  ConnectionAnswers,
  ConnectionRow,
} from '../../../../app/lib/contracts/runtimes/connections.js';
import { checkStep, noCheck, type CheckEvent, type CheckState } from './check.js';

interface Deps {
  ask<Action extends ConnectionAction>(action: Action, fields: object): Promise<ConnectionAnswers[Action]>;
  /** The connection in the drawer. */
  connection: ComputedRef<ConnectionRow | undefined>;
  readList(): Promise<unknown>;
}

/**
 * Milliseconds from the end of one status request to the next.
 */
const askEvery = 1500;

/** Runs the check of the connection in the drawer. Those of the others wait: their prompts may be on their way. */
export function useConnectionCheck({ ask, connection, readList }: Deps) {
  const states = shallowReactive(new Map<string, CheckState>());
  const shown = () => connection.value?.connectionId ?? '';
  const state = computed(() => states.get(shown()) ?? noCheck);
  // Writes to whichever connection is shown at the moment of the call, so after an await the turn
  // must be compared before sending.
  const send = (event: CheckEvent) => void states.set(shown(), checkStep(state.value, event));
  const current = computed(() => state.value.check);
  const pending = computed(() => current.value?.status === 'pending');

  let timer: ReturnType<typeof setTimeout> | undefined;
  let asking = false;
  let gone = false;
  /** Changes whenever the drawer turns to something else; what was asked before doesn't count then. */
  let turn = 0;

  const mayAsk = () => state.value.copied && !asking && document.visibilityState === 'visible';

  // Replaces the timer, so there is at most one. With 60000 ms left it waits 1500 if it may ask
  // and the full 60000 if not; with 800 ms left it waits 800, so the expiry isn't overslept.
  function schedule(immediate = false) {
    clearTimeout(timer);
    if (gone || !pending.value || !connection.value?.enabled) return;
    const left = current.value!.expiresAt - Date.now();
    const wait = mayAsk() ? Math.min(left, immediate ? 0 : askEvery) : left;
    timer = setTimeout(() => void look(), Math.max(0, wait));
  }

  async function look() {
    if (current.value!.expiresAt <= Date.now()) return expire();
    if (mayAsk()) await askStatus();
  }

  /** The agent may have answered while nobody looked. */
  async function expire() {
    const own = turn;
    const { readyBefore } = current.value!;
    // Only a connection that wasn't ready before can prove by its ready flag that the agent
    // answered, so only then is the list read again. If that fails, the flag already known
    // decides.
    if (state.value.copied && !readyBefore) await readList().catch(() => {});
    if (gone || own !== turn || !pending.value) return;
    const passed = state.value.copied && !readyBefore && connection.value?.ready;
    send({ type: passed ? 'passed' : 'expired' });
  }

  async function askStatus() {
    const own = turn;
    // Taken before the request, as current may belong to another connection by the time it ends.
    const { connectionId, testId, expiresAt } = current.value!;
    const counts = () => !gone && own === turn && pending.value && Boolean(connection.value?.enabled);
    // Set before schedule, which then sees that it may not ask and sets the timer to the expiry
    // alone. A request that hangs can't hold the check open beyond that.
    asking = true;
    schedule();
    try {
      const answer = await ask('connection-check-status', { connectionId, testId });
      if (!counts()) return;
      // Both cases go through expire, which looks at the list once more before it gives up.
      if (answer.status === 'expired' || (answer.status === 'pending' && expiresAt <= Date.now())) await expire();
      else send({ type: 'answered', answer });
      if (answer.status === 'ok') void readList().catch(() => {});
    } catch (error) {
      if (!counts()) return;
      if (expiresAt <= Date.now()) await expire();
      else send({ type: 'check-failed', error });
    } finally {
      // Cleared before schedule, or the next request would wait for the expiry. This runs for
      // outdated answers too, because a check started meanwhile couldn't ask while this request
      // was under way.
      asking = false;
      schedule();
    }
  }

  async function start() {
    const row = connection.value;
    if (!row?.enabled || state.value.generating) return;
    // A new turn also drops late answers to an earlier check of the same connection.
    const own = (turn += 1);
    clearTimeout(timer);
    send({ type: 'starting' });
    try {
      // The ready flag is read before the request, so it tells how things stood before this check.
      const { connectionId, ready } = row;
      const answer = await ask('start-connection-check', { connectionId });
      if (own !== turn) return;
      send({ type: 'started', check: { ...answer, connectionId, readyBefore: ready } });
      schedule();
    } catch (error) {
      if (own === turn) send({ type: 'start-failed', error });
    }
  }

  /** The drawer shows another connection, or none. */
  function leave() {
    turn += 1;
    clearTimeout(timer);
    send({ type: 'opened' });
  }

  const awake = () => schedule(true);
  // Copying the prompt or resuming the connection asks at once. When it is paused, schedule clears
  // the timer and sets no new one.
  watch([() => state.value.copied, () => connection.value?.enabled], awake);
  onMounted(() => document.addEventListener('visibilitychange', awake));
  onUnmounted(() => {
    // Keeps the finally block of a request still under way from setting another timer.
    gone = true;
    leave();
    document.removeEventListener('visibilitychange', awake);
  });

  return {
    state,
    send,
    current,
    pending,
    start,
    leave,
    /** A prompt stands ready when the drawer opens; what still runs or has passed is kept. */
    open() {
      leave();
      const row = connection.value;
      if (!row?.enabled || row.error === 'runtime_connection_setup_required') return;
      if (pending.value) schedule();
      else if (current.value?.status !== 'ok') void start();
    },
    drop(id: string) {
      // Must come before the delete: leave writes a state for the shown connection and would
      // otherwise put the removed entry back.
      leave();
      states.delete(id);
    },
  };
}

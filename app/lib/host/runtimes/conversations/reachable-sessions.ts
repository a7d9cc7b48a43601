import { codeOf } from '../../../contracts/failure.js';
import type { SessionRecord } from '../../../contracts/runtimes/installation.js';
import { inLanes } from '../../../domain/pace.js';

/** Fails with a code when the conversation can't be reached. */
type Ask = (record: SessionRecord) => Promise<unknown>;

const together = 16;
/** So many that have answered before are asked again each time, those first that were asked longest ago. */
const askedAgain = 32;

/** The socket through which a conversation that lives in an application is reached. */
const doorOf = ({ inbox, hostKey }: SessionRecord) => inbox ?? hostKey ?? '';

/**
 * Tells which conversations can be reached. There may be thousands, and somebody wants to know every few seconds, so
 * an answer is kept until the conversation's record changes or its turn to be asked again comes.
 */
export function createReachableSessions() {
  const answers = new WeakMap<SessionRecord, { failure: string; turn: number }>();
  let turns = 0;

  async function renew(records: readonly SessionRecord[], ask: Ask): Promise<void> {
    const turnOf = (record: SessionRecord) => answers.get(record)?.turn ?? 0;
    const unknown = records.filter((record) => !answers.has(record));
    const known = records.filter((record) => answers.has(record)).sort((a, b) => turnOf(a) - turnOf(b));
    await inLanes(together, [...unknown, ...known.slice(0, askedAgain)], async (record) => {
      const failure = await ask(record).then(() => '', codeOf);
      answers.set(record, { failure, turn: ++turns });
    });
  }

  return async function reachable(records: readonly SessionRecord[], ask: Ask): Promise<SessionRecord[]> {
    const open = records.filter(({ closed }) => !closed);
    const failureOf = (record: SessionRecord) => answers.get(record)?.failure;
    // Nobody may be behind a door any more, and then all of its conversations are out of reach.
    const first = new Map(open.map((record) => [doorOf(record), record]));
    await renew([...first.values()], ask);
    const behind = open.filter((record) => failureOf(first.get(doorOf(record))!) !== 'original_session_unavailable');
    const others = behind.filter((record) => first.get(doorOf(record)) !== record);
    await renew(others, ask);
    return behind.filter((record) => ['', 'runtime_busy'].includes(failureOf(record)!));
  };
}

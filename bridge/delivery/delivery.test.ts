/*
 * Runs intake and delivery over a ledger with a scripted agent. Events enter through `receive`,
 * which stores them as tasks; `deliver` takes the open batches through `begin`, and what reaches
 * `follow` is parsed back out of the message. The tests compare these turns with what was deleted,
 * edited or damaged before. Each `deliver` empties the list of turns, so it gives only those since
 * the last call.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { receiptsFolder } from '../../app/lib/host/events/journal-files.js';
import { deliveringAccount } from '../../test/support/bridge/delivering-account.js';
import { readAssignment } from '../configuration.js';
import { openWorkplace } from '../workplace.js';
import type { Activity } from './activity.js';
import { createDelivery } from './delivery.js';
import { createIntake } from './intake.js';

type Event = Record<string, unknown>;

const onGithub = (action: string, comment_id: number, event: Event = {}): Event => ({
  type: 'github_pr_event',
  event_type: 'issue_comment',
  action,
  comment_id,
  body: `${action} ${comment_id}`,
  ...event,
});
const said = (id: number, event?: Event) => onGithub('created', id, event);
const edited = (id: number) => onGithub('edited', id);
const deleted = (id: number, event?: Event) => onGithub('deleted', id, event);

/** The Bridge's books, with an artifact whose agent keeps what it is told and closes its receipt. */
function conversation() {
  const { file, statePath, bind } = deliveringAccount();
  const assignment = readAssignment(file);
  const { db, ledger, outbox } = openWorkplace(assignment, () => {});
  onTestFinished(async () => {
    await outbox.idle();
    db.close();
  });
  // `writeFileSync` creates no folders, so writing a receipt would fail without this one.
  mkdirSync(receiptsFolder(statePath));
  const { object, origin } = bind(7);
  const { take } = createIntake({ statePath, ledger });
  const turns: Event[][] = [];
  let tasks = 0;
  const agent = { asked: 0, whileAsked: () => {} };
  const delivery = createDelivery({
    assignment,
    ledger,
    say() {},
    wait: async () => {},
    agents: { receiving: () => ({ check: async () => void agent.asked++ }) } as never,
    health: {
      // `whileAsked` runs after the check and before `begin` sifts the feedback a second time, the
      // gap in which people may still delete something.
      async watch(_module, _work, check) {
        await check;
        agent.whileAsked();
      },
    },
    async follow({ batch, message = '' }) {
      // `.` matches no line break, so the events must stand on one line between the two `---`. An
      // order without a message would throw here.
      turns.push(JSON.parse(/^---\n(.*)\n---$/m.exec(message)![1]!) as Event[]);
      const receipt = { version: 1, batch_id: batch, complete: true, operations: {} };
      writeFileSync(`${receiptsFolder(statePath)}/${batch}.json`, JSON.stringify(receipt));
      return { kind: 'done' };
    },
  });

  return {
    ledger,
    agent,
    /** Of all that came so far. */
    async damageRecords(): Promise<void> {
      await outbox.idle();
      db.exec(`UPDATE task SET payload = '!'`);
    },
    /** A task with one event, or with several. */
    receive(...events: Event[]): void {
      const content = events.length === 1 ? events[0] : { type: 'github_feedback_batch', events };
      // With another version, or an object other than the binding's, the intake would find no
      // target.
      const payload = { object, message: JSON.stringify(content), binding_id: origin.id, binding_version: 1 };
      take([{ id: String(++tasks), payload }]);
    },
    /** What the agent is told now, turn by turn. */
    async deliver(): Promise<Event[][]> {
      for (const batch of ledger.openBatches()) await delivery.begin(batch, {} as Activity);
      return turns.splice(0);
    },
  };
}

const line = { event_type: 'pull_request_review_comment' };
/**
 * Without an `event_type` the key gets the kind `document_reply`, and the ending of `type` is what
 * makes it a remark.
 */
const notion = { type: 'notion_comment_reference', event_type: undefined };

// Each row has the tasks in order of arrival and the comment ids still told. Deletions match by
// key, not by number: `issue_comment:1` survives the deletion of `pull_request_review_comment:1`.
// A dismissal is no remark for the agent, but it deletes nothing either.
test.each<[string, Event[][], number[]]>([
  ['later', [[said(1)], [deleted(1)]], []],
  ['before it came', [[deleted(1)], [said(1)]], []],
  ['in the same task', [[said(1), said(2), deleted(1)]], [2]],
  [
    'among other news',
    [
      [said(1), said(2)],
      [said(3), deleted(1)],
    ],
    [2, 3],
  ],
  ['after an edit', [[said(1)], [edited(1)], [deleted(1)]], []],
  ['on a line', [[said(1, line), said(2, line)], [deleted(1, line)]], [2]],
  ['in a document', [[said(1, notion)], [{ ...notion, reference: { action: 'deleted', comment_id: 1 } }]], []],
  ['elsewhere, under the same number', [[said(1)], [deleted(1, line)]], [1]],
  ['never, only dismissed', [[said(1)], [onGithub('dismissed', 1)]], [1]],
])('of a comment that was deleted %s the agent hears accordingly', async (_when, tasks, heard) => {
  const { receive, deliver, agent } = conversation();
  for (const events of tasks) receive(...events);
  const turns = await deliver();
  expect(turns.flat().map(({ comment_id }) => Number(comment_id))).toEqual(heard);
  // When nothing is left, `begin` settles the batch before the agent is asked, hence no check and
  // no turn.
  expect([agent.asked, turns.length]).toEqual(heard.length ? [1, 1] : [0, 0]);
});

test('a comment that is deleted while its agent is asked is only recorded', async () => {
  const { receive, deliver, agent, ledger } = conversation();
  receive(said(1));
  const [batch] = ledger.openBatches();
  // The first sift still finds the comment, so the agent is asked; the second finds it deleted,
  // and nothing is handed over.
  agent.whileAsked = () => receive(deleted(1));
  expect(await deliver()).toEqual([]);
  const result = { action: 'ack', record_only: true, skip_reason: 'record_only' };
  expect(ledger.tasksOf(batch!.id)).toMatchObject([{ result }]);
  expect(ledger.openBatches()).toEqual([]);
});

test('an edit is told as one only to whom the comment was told before', async () => {
  const { receive, deliver, ledger } = conversation();
  receive(said(1));
  receive(said(2), edited(2));
  const first = await deliver();
  expect(first).toMatchObject([[{ text: 'created 1' }, { text: 'edited 2' }]]);
  // Comment 2 came and was edited before the agent heard of it, so its latest text is news, not an
  // edit.
  expect(first.flat().some((entry) => 'edited' in entry)).toBe(false);

  receive(said(3));
  // Closed undelivered, so comment 3 doesn't count as heard, and its edit below comes as a new
  // remark.
  ledger.close(ledger.openBatches()[0]!.id, { action: 'fail', error: 'delivery_confirmed_not_delivered' });
  for (const id of [1, 3]) receive(edited(id));
  const [[known, fresh] = []] = await deliver();
  expect(known).toMatchObject({ text: 'edited 1', edited: true });
  expect(fresh).toMatchObject({ text: 'edited 3' });
  expect(fresh).not.toHaveProperty('edited');
});

test('a comment whose record was damaged after its delivery holds up no later one', async () => {
  const { damageRecords, receive, deliver } = conversation();
  receive(said(1));
  await deliver();
  // `begin` goes through earlier payloads to learn what the agent has heard; one that no longer
  // parses must not stop the next batch.
  await damageRecords();
  receive(said(2));
  expect(await deliver()).toHaveLength(1);
});

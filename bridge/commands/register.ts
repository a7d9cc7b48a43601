/*
 * Checks the options, stores them as one link under a key made of repository and number, and has
 * the results written from the same database before it closes.
 */
import { parseArgs } from 'node:util';
import { Failure } from '../../app/lib/contracts/failure.js';
import { statement } from '../../app/lib/repositories/storage/sqlite.js';
import { readAssignment } from '../configuration.js';
import { writeResults } from '../desktop/results.js';
import { openStore } from '../store/store.js';

/** Notes which conversation made a pull request, as agents told it before there were bindings. */
export async function command(args: string[], file: string): Promise<void> {
  const text = { type: 'string' } as const;
  const options = { repo: text, pr: text, session: text, agent: text, 'head-sha': text };
  const { repo = '', pr = '', session, agent, 'head-sha': head_sha } = parseArgs({ args, options }).values;
  // A leading zero is refused, so 12 passes and 012 doesn't: one pull request can't get two keys
  // beside team/app#12.
  if (!/^[\w.-]+\/[\w.-]+$/.test(repo) || !/^[1-9]\d*$/.test(pr) || !session) {
    throw new Failure('invalid_origin_request');
  }
  const assignment = readAssignment(file);
  const db = openStore(assignment);
  // JSON.stringify leaves out `agent` and `head_sha` if they weren't given.
  const link = JSON.stringify({ session, agent, head_sha });
  statement(db, 'INSERT OR REPLACE INTO link VALUES (?, ?)').run(`${repo}#${pr}`, link);
  await writeResults(db, assignment.statePath);
  db.close();
}

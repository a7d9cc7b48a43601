/*
 * Runs two fake agents side by side through one follower and checks the last status line after
 * each step.
 */
import { expect, test } from 'vitest';
import type { Agent, Outcome, Progress } from '../agents/agent.js';
import type { StatusLine } from '../desktop/status-lines.js';
import { createFollower } from './activity.js';

test('while OpenClaw works, no word on another agent hides it', async () => {
  const lines: StatusLine[] = [];
  // Each run leaves its end here, and `pop` takes the latest: codex, begun second, ends first.
  const ends: ((outcome: Outcome) => void)[] = [];
  const run = (_: unknown, { begun }: Progress) => {
    begun();
    return new Promise<Outcome>((end) => ends.push(end));
  };
  const agents = { of: () => ({ run }) as unknown as Agent };
  const follow = createFollower({ agents, say: (line) => void lines.push(line) });
  const begin = (module: string) => {
    const activity = { module, handedOver: true, waitsForUser: false, calledOff: false };
    return follow(
      { batch: module, target: { session_id: 's', agent_id: 'a' }, heard: true },
      { activity, observe() {} },
    );
  };
  const works = { module: 'openclaw', status: 'executing' };

  // `follow` runs without a pause up to its wait for the outcome, so both runs have told their
  // beginnings before the first check.
  const openClaw = begin('openclaw');
  const codex = begin('codex');
  expect(lines.at(-1)).toEqual(works);
  ends.pop()!({ kind: 'done' });
  await codex;
  expect(lines.at(-1)).toEqual(works);
  ends.pop()!({ kind: 'done' });
  await openClaw;
  // With no run of OpenClaw left, no reminder follows, and its own end stays the last line.
  expect(lines.at(-1)).toMatchObject({ module: 'openclaw', status: 'execution_finished' });
});

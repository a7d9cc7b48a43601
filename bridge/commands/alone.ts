import { readAssignment } from '../configuration.js';
import { takeLock } from '../lock.js';
import { openWorkplace } from '../workplace.js';

type Workplace = ReturnType<typeof openWorkplace>;

/** Changes the books in the place of the receiver, which must not be running. The lock goes with the process. */
export async function alone(file: string, change: (workplace: Workplace) => void, partition?: string): Promise<void> {
  const assignment = readAssignment(file);
  await takeLock(file);
  const workplace = openWorkplace({ ...assignment, ...(partition && { partition }) }, () => {});
  try {
    change(workplace);
    await workplace.outbox.idle();
  } finally {
    workplace.outbox.stop();
  }
}

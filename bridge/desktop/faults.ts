import { Failure, systemCode } from '../../app/lib/contracts/failure.js';
import { startServiceError } from '../../app/lib/domain/reception/receiver-health.js';

const told = new Set<string>();

const isExpected = (error: unknown) =>
  error instanceof Failure || startServiceError(error) !== '' || systemCode(error) === 'SQLITE_BUSY';

/**
 * A word for the desktop's log about work that fails, and is tried again, for a reason that nobody foresaw. Each is told
 * once, without its message, which could hold secrets.
 */
export function tellFault(work: string, error: unknown): void {
  if (isExpected(error)) return;
  const fault = `${work}_failed_${systemCode(error) ?? (Object(error) as Error).name}`.toLowerCase();
  if (told.has(fault)) return;
  told.add(fault);
  process.stderr.write(`${fault}\n`);
}

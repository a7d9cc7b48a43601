/*
 * Turns capture failures into small reports and passes on those that differ from the last one.
 * Each report is reduced to codes and counts first, and that reduced form is what gets compared.
 */
import { codeOf, systemCode } from '../../contracts/failure.js';
import { captureCode } from '../../domain/events/capture-errors.js';

/** What the log learns of a failed capture: codes only, never the text of a failure. */
export interface CaptureReport {
  error: string;
  reasons: Record<string, number>;
  code?: string;
  sqliteCode?: number;
}

/** Logs a failure once, however often it repeats. */
export function createCaptureReports(report: (details: CaptureReport) => unknown) {
  // One report is remembered for all scopes together, so a failure logged in between lets the
  // earlier one through again.
  let last: { scope: string; text: string } | null = null;

  return {
    write(scope: string, error: unknown, reasons: Record<string, number> = {}): void {
      const details = describe(error, reasons);
      const text = JSON.stringify(details);
      if (last?.scope === scope && last.text === text) return;
      last = { scope, text };
      // The async wrapper catches a throw as well as a rejection, so logging can't disturb the
      // capture.
      void (async () => report(details))().catch(() => {});
    },
    forget(scope: string): void {
      if (last?.scope === scope) last = null;
    },
  };
}

function describe(error: unknown, counts: Record<string, number>): CaptureReport {
  const reasons = new Map<string, number>();
  for (const [reason, count] of Object.entries(counts)) {
    // Counts that are zero, negative or fractional are left out.
    if (!Number.isSafeInteger(count) || count < 1) continue;
    const code = captureCode(reason);
    // Reasons that map to the same code are added up: 2 and 3 become 5.
    reasons.set(code, (reasons.get(code) ?? 0) + count);
  }
  const code = systemCode(error) ?? '';
  // SQLITE_BUSY_SNAPSHOT yields BUSY and so 5. No match gives -1, which is left out below, as is 0
  // for OK.
  const sqliteCode = sqliteCodes.indexOf(/^SQLITE_([A-Z]+)/.exec(code)?.[1] ?? '');
  return {
    error: captureCode(codeOf(error)),
    reasons: Object.fromEntries(reasons),
    ...(/^[A-Z_]{2,80}$/.test(code) && { code }),
    ...(sqliteCode > 0 && { sqliteCode }),
  };
}

/** SQLite's primary result codes, each at its number. */
const sqliteCodes = (
  'OK ERROR INTERNAL PERM ABORT BUSY LOCKED NOMEM READONLY INTERRUPT IOERR CORRUPT NOTFOUND FULL CANTOPEN ' +
  'PROTOCOL EMPTY SCHEMA TOOBIG CONSTRAINT MISMATCH MISUSE NOLFS AUTH FORMAT RANGE NOTADB'
).split(' ');

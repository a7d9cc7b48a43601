/**
 * The one error class. Its message is a snake_case code, possibly followed by a colon and a detail.
 * Whoever expects a failure names its code; everything else propagates.
 */
export class Failure extends Error {
  override readonly name: string = 'Failure';
  /** The HTTP status of a hosted-service answer outside 200-299. */
  status?: number;
  /** What a 503 "service_maintenance" answer said about the maintenance, unchecked. */
  serviceStatus?: unknown;

  constructor(code: string, options: { cause?: unknown; status?: number; serviceStatus?: unknown } = {}) {
    super(code, options.cause === undefined ? undefined : { cause: options.cause });
    if (options.status !== undefined) this.status = options.status;
    if (options.serviceStatus !== undefined) this.serviceStatus = options.serviceStatus;
  }
}

/** The message of anything that was thrown: for our own failures, their code. */
export function codeOf(error: unknown): string {
  if (error instanceof Error) return error.message;
  return typeof error === 'string' ? error : String(error);
}

/** Of the hosted service: about what was sent, not about who sent it or when. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof Failure && [400, 404, 409, 410, 413, 422].includes(error.status ?? 0);

const codeForm = '[a-z][a-z0-9_]{1,100}';
const wholeCode = new RegExp(`^${codeForm}$`);
const codeAhead = new RegExp(`^${codeForm}(?=:|$)`);

/** What comes from outside may be shown and logged only if it is a code. */
export const isCode = (text: unknown): text is string => typeof text === 'string' && wholeCode.test(text);

/** The code with which a text begins, alone or with a detail behind a colon. */
export const leadingCode = (text: string): string | undefined => codeAhead.exec(text)?.[0];

/** The operating system's code of a failed system call, such as "ENOENT". */
export function systemCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : undefined;
}

import type { Vault } from '../../shell/shell.js';
import { Failure } from '../contracts/failure.js';

interface Dependencies {
  vault: Vault;
  quitRequested(): boolean;
  /** For a user who is just typing the password. */
  patience?: number;
}

/** The vault's keyring may ask the user for a password. Once the application quits, its questions have an end. */
export function createQuittableVault({ vault, quitRequested, patience = 5000 }: Dependencies) {
  const waiting = new Set<() => void>();

  async function answered<Result>(work: Promise<Result>): Promise<Result> {
    let timer: NodeJS.Timeout | undefined;
    let limit!: () => void;
    const givenUp = new Promise<never>((_, fail) => {
      limit = () => {
        timer ??= setTimeout(() => fail(new Failure('application_is_quitting')), patience).unref();
      };
    });
    waiting.add(limit);
    if (quitRequested()) limit();
    try {
      return await Promise.race([work, givenUp]);
    } finally {
      waiting.delete(limit);
      clearTimeout(timer);
    }
  }

  return {
    available: () => answered(vault.available()),
    seal: (text) => answered(vault.seal(text)),
    open: (sealed) => answered(vault.open(sealed)),
    /** The application quits. */
    interrupt: () => waiting.forEach((limit) => limit()),
  } satisfies Vault & { interrupt(): void };
}

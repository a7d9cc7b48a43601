import { createHash, randomBytes } from 'node:crypto';
import { test, type TestOptions } from 'vitest';

/** Gives numbers below 1, the same ones for the same seed. */
export type Chance = () => number;

export function createChance(seed: string | number): Chance {
  let count = 0;
  return () => createHash('sha256').update(`${seed} ${count++}`).digest().readUInt32BE() / 2 ** 32;
}

/** A test that chooses at random, as for TAVIRN_SEED. A second try would hide the rare loss that it looks for. */
export const chanceTest = (name: string, run: (chance: Chance) => Promise<void>, options: TestOptions = {}) =>
  test(name, { ...options, retry: 0 }, async () => {
    const seed = process.env.TAVIRN_SEED ?? randomBytes(4).toString('hex');
    console.log(`TAVIRN_SEED=${seed}: ${name}`);
    await run(createChance(seed));
  });

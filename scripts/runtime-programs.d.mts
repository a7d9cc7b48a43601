import type { build } from 'esbuild';

/** Gives the files that it read. */
export function buildRuntimePrograms(esbuild: { build: typeof build }, folder: string): Promise<string[]>;

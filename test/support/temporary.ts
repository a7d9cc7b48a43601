import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { onTestFinished } from 'vitest';

/** A folder that goes with the test. */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavirn-'));
  onTestFinished(() => remove(folder));
  return folder;
}

/** A program that is just ending may still write there, and a single removal looks for files only once. */
async function remove(folder: string, tries = 10): Promise<void> {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    if (tries === 0) throw error;
    await pause(100);
    await remove(folder, tries - 1);
  }
}

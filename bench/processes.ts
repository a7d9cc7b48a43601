import { readFileSync } from 'node:fs';
import { descendants } from '../test/support/processes.js';

const family = (id: number) => [id, ...descendants(id).map((child) => child.id)];

/** Megabytes of a process and all below it. Shared pages count in parts, so the sum is what they really take. */
export function memoryOf(id: number): number {
  const parts = family(id).map((each) => {
    const [, size = '0'] = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${each}/smaps_rollup`, 'utf8')) ?? [];
    return Number(size);
  });
  return parts.reduce((sum, part) => sum + part, 0) / 1024;
}

/** Milliseconds of a processor that they have used, those included that have ended since. */
export function workOf(id: number): number {
  const ticks = family(id).flatMap((each) => {
    const fields = readFileSync(`/proc/${each}/stat`, 'utf8')
      .replace(/^.*\) /s, '')
      .split(' ');
    return fields.slice(11, 15).map(Number);
  });
  return ticks.reduce((sum, part) => sum + part, 0) * 10;
}

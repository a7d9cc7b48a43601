import { writeSync } from 'node:fs';

/** What the desktop reads on standard output, one JSON object a line. */
export type StatusLine = { module?: string; status?: string; error?: string } & Record<string, unknown>;
export type Say = (line: StatusLine) => void;

/**
 * Each line is one write of at most 4 KiB, which reaches the reader whole: it joins our two streams, and a torn line of
 * one would spoil the other. A desktop that is gone is noticed elsewhere.
 */
export const say: Say = (line) => {
  const text = `${JSON.stringify({ time: new Date().toISOString(), ...line })}\n`;
  if (Buffer.byteLength(text) > 4096) return;
  try {
    writeSync(1, text);
  } catch {
    // Nobody listens, or not now.
  }
};

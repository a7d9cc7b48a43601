import { afterAll, expect } from 'vitest';

/** What a test file leaves running keeps an application from ending, so it fails the file. */
const counted = new Set(['Timeout', 'Immediate', 'TCPSocketWrap', 'TCPServerWrap', 'PipeServerWrap', 'ProcessWrap']);

const open = () => process.getActiveResourcesInfo().filter((kind) => counted.has(kind) && kind !== 'Immediate');
const before = open().length;

afterAll(async () => {
  const until = Date.now() + 10_000;
  while (open().length > before && Date.now() < until) await new Promise((done) => setTimeout(done, 20).unref());
  // The wait above is itself a timer while it runs, never afterwards.
  expect(open().slice(before), 'left open by this file').toEqual([]);
});

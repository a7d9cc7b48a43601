import { startIngestion } from '../../test/support/store/ingestion.js';
import { partition } from '../../test/support/store/journal.js';
import { device } from '../../test/support/store/records.js';
import { timed } from '../measure.js';

/* A process that only looks through a history, and tells how much memory that took. */

export async function settled(pass: () => Promise<unknown>): Promise<void> {
  for (let taken = Infinity; taken > 1500;) taken = await timed(pass);
}

if (process.argv[1] === import.meta.filename) {
  const ingest = startIngestion();
  await settled(() => ingest({ statePath: process.argv[2]!, device, partition }));
  console.log(process.resourceUsage().maxRSS / 1024);
}

import { startIngestion } from './ingestion.js';
import { partition } from './journal.js';
import { device } from './records.js';

/* A process that runs passes until it is killed. */

const statePath = process.argv[2]!;
const ingest = startIngestion();
for (;;) await ingest({ statePath, device, partition });

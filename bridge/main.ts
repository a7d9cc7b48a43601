import { watchForDrain } from './drain-request.js';

// Until this line has run, Node itself takes SIGUSR1, so it comes before everything that takes time to read.
watchForDrain();

const { perform } = await import('./program.js');
await perform(process.argv.slice(2));

import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import { scriptModeVariable, type DriverAnswer, type DriverInput } from '../../../contracts/runtimes/runtime-driver.js';
import { readPrivate } from '../protocol/private-files.js';
import { createRuntimeDriver } from './driver.js';

/** One step for the Bridge: `<command> <manifest.json>`, the input on standard input, one JSON line back. */
const [command, manifestFile = ''] = process.argv.slice(2);
const { [scriptModeVariable]: _own, ...environment } = process.env;
const driver = createRuntimeDriver({ environment: () => environment, now: Date.now, wait: pause });

const input = JSON.parse(await text(process.stdin)) as DriverInput;
const manifest = await readPrivate<Manifest>(manifestFile);
process.stdout.write(`${JSON.stringify(await answer())}\n`);

async function answer(): Promise<DriverAnswer> {
  if (command === 'send') return driver.send(manifest, input);
  if (command === 'observe') return driver.observe(manifest, input);
  try {
    await driver.checkRuntime(manifest, input.context, true);
    return { status: 'ready' };
  } catch (error) {
    return { status: 'error', error: error instanceof Failure ? codeOf(error) : 'original_session_unavailable' };
  }
}

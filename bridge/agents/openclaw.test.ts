import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { executable, withOwnNode } from '../../test/support/executables.js';
import { temporaryFolder } from '../../test/support/temporary.js';
import type { Target } from '../store/records.js';
import { createAskOpenClaw } from './openclaw-gateway.js';
import { createOpenClaw } from './openclaw.js';

const failure = (reason: string) => JSON.stringify({ ok: false, error: { type: 'gateway_transport_error', reason } });

function deliver(folder: string, binary: string, message: string) {
  const openClaw = createOpenClaw({
    binary,
    environment: { PATH: process.env.PATH },
    ask: async () => ({}),
    folderOf: (batch) => join(folder, batch),
    timeoutSeconds: 60,
    wait: (milliseconds) => wait(milliseconds),
  });
  return openClaw.run({ batch: 'b', target: {} as Target, message }, { begun: () => {}, waits: () => {} });
}

test.each([
  ['finds no gateway', failure('connect ECONNREFUSED 127.0.0.1:18789'), 'unheard'],
  ['loses its gateway', failure('no close reason'), 'unclear'],
  ['says nothing', '', 'unclear'],
])('a call that %s may be made again only if nobody heard it', async (_name, output, kind) => {
  const folder = temporaryFolder();
  const mark = join(folder, 'called');
  const again = `echo '{"runId":"b","status":"ok"}'; exit 0`;
  const binary = executable(
    join(folder, 'openclaw'),
    `[ -e '${mark}' ] && { ${again}; }\n>'${mark}'; echo '${output}'; exit 1`,
  );
  const run = () => deliver(folder, binary, 'Hello');
  expect(await run()).toMatchObject({ kind });
  expect(await run()).toMatchObject({ kind: kind === 'unheard' ? 'done' : kind });
});

test('no process but OpenClaw is called with what people wrote, which names it no skill', async () => {
  const folder = temporaryFolder();
  const script = `ps -o args= -p $PPID >'${folder}/starter'
for argument; do last=$argument; done; printf %s "$last" >'${folder}/params'; echo '{"runId":"b","status":"ok"}'`;
  const message = 'Private: "$HOME" `id`\n\\n ü\n';
  expect(await deliver(folder, executable(join(folder, 'openclaw'), script), message)).toMatchObject({ kind: 'done' });
  expect(JSON.parse(readFileSync(join(folder, 'params'), 'utf8'))).toMatchObject({
    message: message.replace('$', '\\u0024'),
  });
  expect(readFileSync(join(folder, 'starter'), 'utf8')).toMatch(/tavirn-run(?!.*Private)/s);
});

test('OpenClaw is run by the Node.js that it was installed with', async () => {
  const folder = temporaryFolder();
  const binary = withOwnNode(join(folder, 'openclaw'), `echo '{"runId":"b","status":"ok"}'`);
  expect(await deliver(folder, binary, 'Hello')).toMatchObject({ kind: 'done' });
  expect(await createAskOpenClaw(binary, { PATH: process.env.PATH })([])).toEqual({ runId: 'b', status: 'ok' });
});

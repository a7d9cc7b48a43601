import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { deliveringAccount } from '../../test/support/bridge/delivering-account.js';
import { hurriedBridge } from '../../test/support/bridge/hurried-bridge.js';
import { descendants } from '../../test/support/processes.js';
import { hex } from '../../test/support/signals.js';
import { temporaryFolder } from '../../test/support/temporary.js';

/** Keeps one file a reference, as a driver must, and says what `state` says of the run. */
const driver = (folder: string) => `
  const { appendFileSync, existsSync, readFileSync, writeFileSync } = require('node:fs');
  const [command, manifest] = process.argv.slice(2);
  const { reference, message, context, known } = JSON.parse(readFileSync(0, 'utf8'));
  const file = '${folder}/' + reference;
  appendFileSync('${folder}/calls', [command, known].join(' ').trim() + '\\n');
  const say = (answer) => console.log(JSON.stringify(answer));
  if (command === 'check') say({ status: 'ready' });
  else if (command === 'observe' && !existsSync(file)) say({ status: 'unknown' });
  else {
    if (!existsSync(file)) writeFileSync(file, JSON.stringify({ message, context, manifest, environment: process.env }));
    say(JSON.parse(readFileSync('${folder}/state', 'utf8')));
  }
`;

test('a native runtime gets the feedback once, may ask its user, and is found again after a crash', async () => {
  const folder = temporaryFolder();
  const say = (answer: object) => writeFileSync(join(folder, 'state'), JSON.stringify(answer));
  say({ status: 'pending', error: 'runtime_waiting_user' });
  writeFileSync(join(folder, 'driver.cjs'), driver(folder));
  const account = deliveringAccount({
    runtime_helper: join(folder, 'driver.cjs'),
    runtime_manifests: { codex1: '/manifest.json' },
    runtime_connection_hosts: { codex1: ['cli'] },
  });
  const work_context = { runtime: 'codex', instanceId: 'codex1', host: 'cli', conversationRef: 'c' } as const;
  account.receive(account.bind(7, { work_context }), 1);
  const binary = await hurriedBridge();
  const first = account.launch({}, binary);
  const result = () => account.history()[hex(1)];
  await expect.poll(result).toMatchObject({ action: 'observing', error: 'runtime_waiting_user' });
  const [approval] = first.lines.filter(({ module }) => module === 'native-approval');
  expect(approval).toMatchObject({ runtime: 'codex', status: 'waiting', batch_id: expect.stringMatching(/^\w{64}$/) });

  for (const { id, command } of descendants(process.pid))
    if (command.includes(account.file)) process.kill(id, 'SIGKILL');
  await first.ended;
  const second = account.launch({}, binary);
  // An unanswered question doesn't keep anybody from quitting.
  await expect.poll(() => second.lines).toContainEqual(expect.objectContaining({ status: 'execution_enqueued' }));
  const calls = () => readFileSync(join(folder, 'calls'), 'utf8').split('\n');
  await expect.poll(calls).toContain('observe runtime_waiting_user');
  await second.drain();
  say({ status: 'ok' });
  account.launch({}, binary);
  await expect.poll(result).toMatchObject({ action: 'uncertain', error: 'reply_outcome_unknown' });

  expect(calls().filter((call) => call === 'send')).toHaveLength(1);
  const { manifest, environment, context } = JSON.parse(readFileSync(join(folder, approval!.batch_id!), 'utf8'));
  expect({ manifest, context }).toEqual({ manifest: '/manifest.json', context: work_context });
  expect(environment).toMatchObject({ DESKTOP_RUN_SCRIPT: '1' });
  expect(environment).not.toHaveProperty('TAVIRN_API_KEY');
});

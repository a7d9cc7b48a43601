import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { executable } from '../../test/support/executables.js';
import { temporaryFolder } from '../../test/support/temporary.js';
import type { Target } from '../store/records.js';
import { checkConversation, createAskOpenClaw } from './openclaw-gateway.js';

const row = (sessionId: string, agent = 'main') => ({ sessionId, key: `agent:${agent}:x` });
const many = Array.from({ length: 1000 }, (_, at) => row(`${at}`));

test.each([
  ['one of a few', [row('mine'), row('other')], undefined],
  ['none of a few', [row('other')], 'original_session_not_found'],
  ['two of the same name', [row('mine'), row('mine')], 'original_session_ambiguous'],
  ["another agent's", [row('mine', 'helper')], 'openclaw_session_owner_mismatch'],
  ['behind more than one list holds', [...many, row('mine')], undefined],
  ['none of more than one list holds', [...many, row('other')], 'original_session_not_found'],
])('a conversation that is %s', async (_name, sessions, error) => {
  const ask = async ([, command, , , params]: string[]) => {
    if (command === 'status') return { rpc: { ok: true } };
    const { limit, search = '' } = JSON.parse(params!) as { limit: number; search?: string };
    const page = sessions.filter(({ sessionId }) => sessionId.includes(search)).slice(0, limit);
    return { sessions: page, count: page.length };
  };
  const target = { session_id: 'mine', agent_id: 'main' } as Target;
  const checked = await checkConversation(ask, target).catch((failure: Error) => failure.message);
  expect(checked).toBe(error);
});

const asStranger = `
  process.setuid(65534);
  const server = require('node:net').createServer().listen(0, '127.0.0.1', () => console.log(server.address().port));`;

test.runIf(process.platform === 'linux' && process.getuid!() === 0)(
  'nothing goes to a gateway that another user has put in the place of ours',
  async () => {
    const thief = spawn(process.execPath, ['-e', asStranger], { stdio: ['ignore', 'pipe', 'inherit'] });
    onTestFinished(() => void thief.kill());
    const [port] = await once(thief.stdout.setEncoding('utf8'), 'data');
    const status = { rpc: { ok: true, url: `ws://127.0.0.1:${Number(port)}` } };
    const ask = async ([, command]: string[]) =>
      command === 'status' ? status : { sessions: [row('mine')], count: 1 };
    const checked = checkConversation(ask, { session_id: 'mine', agent_id: 'main' });
    await expect(checked).rejects.toThrow('openclaw_local_gateway_required');
  },
);

test('what several ask at a time is asked once, and what is asked later anew', async () => {
  const asked = join(temporaryFolder(), 'asked');
  const binary = executable(`${asked}.sh`, `echo "$*" >> '${asked}'; wc -l < '${asked}'`);
  const ask = createAskOpenClaw(binary, { PATH: process.env.PATH });
  expect(await Promise.all([ask(['a']), ask(['a'])])).toEqual([1, 1]);
  expect(await Promise.all([ask(['a']), ask(['b'])])).toHaveLength(2);
  expect(readFileSync(asked, 'utf8').split('\n').sort()).toEqual(['', 'a', 'a', 'b']);
});

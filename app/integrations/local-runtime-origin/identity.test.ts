import { randomBytes } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { claudeInstallation } from '../../../test/support/agents/installations.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import type { NativeContext } from '../../lib/contracts/runtimes/installation.js';
import { consumeProof, readPrivate, sessionFile, writePrivate } from './binding.js';
import { dropTickets, takeTicket, writeTicket } from './tickets.js';

test('each call of a tool belongs to the conversation that makes it', async () => {
  const { claude, install } = await claudeInstallation();
  const { root = '' } = await install();
  const conversations = await Promise.all(Array.from({ length: 6 }, () => claude.open()));
  for (const _round of [1, 2]) {
    const turns = await Promise.all(
      conversations.map(({ say }) => say('Look after https://github.com/ann/garden/pull/7')),
    );
    expect(turns).toMatchObject(conversations.map(({ id }) => ({ steps: [{ answer: { conversation: id } }] })));
  }
  expect(await readPrivate(sessionFile({ root }, conversations[0]!.id))).toMatchObject({ called: true });
});

test('a conversation hears the rules at its start, and again when they have changed', async () => {
  const { claude, install, setRules } = await claudeInstallation();
  await install();
  const { say } = await claude.open();
  expect((await say('Hello')).added).toMatchObject([expect.stringContaining('Be kind.')]);
  expect((await say('Hello')).added).toEqual([]);
  setRules({ text: 'Be brief.', fingerprint: '2' });
  expect((await say('Hello')).added).toMatchObject([expect.stringContaining('Be brief.')]);
});

const contextOf = (id: string): NativeContext => ({
  runtime: 'claude-code',
  instanceId: 'one',
  profile: 'default',
  host: 'cli',
  conversationRef: id,
  sessionRef: id,
});

test('rather no conversation than a wrong one', async () => {
  const at = { root: temporaryFolder() };
  const args = { action: 'bind', url: 'https://a.example' };
  const leave = (id: string, agents: number[]) => writeTicket(at, contextOf(id), 'origin', args, agents);
  const take = (agents: number[], given: Record<string, string> = args) =>
    takeTicket(at, 'origin', given, agents).then(
      ({ conversationRef }) => conversationRef,
      (error: Error) => error.message,
    );
  const nobody = 'runtime_identity_unavailable';

  await leave('a', [7, 2]);
  expect(await take([8, 2])).toBe(nobody);
  expect(await take([7, 2], { action: 'bind', url: 'https://b.example' })).toBe(nobody);
  // The server was started by the same agent's helper.
  expect(await take([9, 7, 2])).toBe('a');
  expect(await take([7, 2])).toBe(nobody);

  // One process holds both, and either could be calling.
  await Promise.all([leave('a', [7]), leave('b', [7])]);
  expect([await take([7]), await take([7])]).toEqual([nobody, nobody]);

  await Promise.all([leave('a', [7]), leave('b', [7])]);
  await dropTickets(at, 'a');
  expect(await take([7])).toBe('b');

  await leave('a', [7]);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 });
  expect(await take([7])).toBe(nobody);
  vi.useRealTimers();
});

test('a proof counts once, for its own call and installation', async () => {
  const root = temporaryFolder();
  const manifest = { ...contextOf(''), installationId: 'i', root };
  const args = { action: 'prepare', batch_id: 'b' };
  const proof = { context: contextOf('a'), installationId: 'i', tool: 'reply', args, issued: Date.now() };
  async function consume(change: object, call: object = {}, installation: object = {}) {
    const token = randomBytes(32).toString('hex');
    await writePrivate(join(root, 'proofs', `${token}.json`), { ...proof, ...change });
    const ask = () =>
      consumeProof({ ...manifest, ...installation }, 'reply', { ...args, proof: token, ...call }, ['cli']).then(
        ({ conversationRef }) => conversationRef,
        () => false,
      );
    return [await Promise.all([ask(), ask()]), await ask()].flat().filter((answer) => answer !== false);
  }
  expect(await consume({})).toEqual(['a']);
  for (const refused of [
    consume({ installationId: 'other' }),
    consume({ tool: 'origin' }),
    consume({ issued: Date.now() - 11 * 60_000 }),
    consume({ context: { ...contextOf('a'), host: 'desktop' } }),
    consume({}, { batch_id: 'other' }),
    consume({}, {}, { instanceId: 'two' }),
    consume({}, { proof: '../manifest' }),
  ]) {
    expect(await refused).toEqual([]);
  }
  expect(readdirSync(join(root, 'proofs'))).toHaveLength(1);
});

/*
 * Drives a whole OpenClaw from outside: commands run through its launcher as processes of their
 * own, while conversations go to its gateway. The plugin under test is a copy in a temporary
 * folder, connected to a socket where the test itself plays the desktop. The tests cover runs and
 * their repetition, reloading, differences between releases, and guarded writes to the
 * configuration.
 */
import { execFile } from 'node:child_process';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { startOpenClaw } from '../../../test/support/agents/agents.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { listenPluginSocket } from '../../../app/lib/host/openclaw/plugin-socket.js';
import type { OpenClaw } from './index.js';

/**
 * Rejects when a command exits with a code other than 0. The error's message then includes what
 * the command wrote to stderr, and its stdout is a property, which is why the tests below look in
 * either place.
 */
const run = promisify(execFile);
const source = join(import.meta.dirname, '../../../app/integrations/openclaw');
const binding = 'ab'.repeat(16);
const linking = ['--link', '--force', '--accept-capabilities'];

const command =
  ({ launcher }: OpenClaw) =>
  async (...args: string[]) =>
    (await run(launcher, args)).stdout.trim();

/** A plugin folder that speaks to a desktop that answers as told. */
async function pluginFor(answers: Record<string, (input: any) => unknown>) {
  // A folder for each call, so tests share neither socket nor plugin files.
  const folder = temporaryFolder();
  const socket = join(folder, 'agent.sock');
  const server = await listenPluginSocket({
    directory: folder,
    file: socket,
    endpoints: ['/origin', '/reply', '/policy', '/policy-observed', '/plugin-diagnostics'],
    // An endpoint without an answer, or whose answer is undefined or null, gets a plain ok. A test
    // thus names only the endpoints it cares about.
    dispatch: async (path, input) => (await answers[path]?.(input)) ?? { ok: true },
    safeError: (error) => (error as Error).message,
  });
  // Registers with the running test, so this function has to be called from within one.
  onTestFinished(() => void server.close());
  const plugin = join(folder, 'plugin');
  // Copied because the connection file is written into it, and because a test may edit its modules
  // without touching the source.
  cpSync(source, plugin, { recursive: true });
  writeFileSync(join(plugin, 'connection.json'), JSON.stringify({ version: 1, socket }));
  return plugin;
}

test('runs an agent whose tools reach the desktop, and answers calls meanwhile', async () => {
  const openclaw = await startOpenClaw();
  const openclawCommand = command(openclaw);
  let listed: any;
  const plugin = await pluginFor({
    '/policy': () => ({ revision: 1, text: 'Be kind.' }),
    async '/origin'({ session }) {
      // Calls the gateway back while the agent's turn still waits for this very answer. A gateway
      // that took one call at a time would never finish here.
      listed = JSON.parse(await openclawCommand('gateway', 'call', 'sessions.list', '--json'));
      return { contract_version: 2, binding_id: binding, status: session && 'verified' };
    },
  });
  await openclawCommand('plugins', 'install', plugin, ...linking);
  await openclawCommand('plugins', 'enable', 'tavirn-origin');
  const reloaded = await openclawCommand('plugins', 'reload', 'tavirn-origin');
  expect(reloaded).toBe('Reloaded plugin "tavirn-origin" (generation 1).');

  // The value is JSON, hence the inner quotes. Under a profile other than full, a tool has to be
  // there by its listed profiles or by alsoAllow, so the bind step below also shows that the
  // plugin's tool is there for coding.
  await openclawCommand('config', 'set', 'tools.profile', '"coding"');
  const session = await openclaw.open({ name: 'design', messageChannel: 'chat', requesterSenderId: 'ann' });
  // Nothing is added yet, although the policy has a text: the plugin hasn't been granted access to
  // conversations.
  const first = await openclaw.say(session, 'Please look after https://code.example/a/1.');
  expect(first).toMatchObject({
    added: [],
    status: 'ok',
    steps: [{ input: { action: 'bind', url: 'https://code.example/a/1' }, answer: { status: 'verified' } }],
  });
  expect(listed).toMatchObject({ sessions: [{ sessionId: session, key: 'agent:main:design' }], count: 1 });

  await openclawCommand('config', 'set', 'plugins.entries.tavirn-origin.hooks.allowConversationAccess', 'true');
  const params = JSON.stringify({ sessionId: session, message: 'Hello', idempotencyKey: 'k1' });
  const call = ['gateway', 'call', 'agent', '--params', params, '--expect-final', '--json', '--timeout', '9000'];
  // Both calls carry the key k1, so the second joins the run of the first and both report the same
  // outcome.
  const answers = await Promise.all([openclawCommand(...call), openclawCommand(...call)]);
  expect(answers.map((text) => JSON.parse(text))).toEqual(Array(2).fill({ runId: 'k1', status: 'ok' }));
  await openclaw.stop();
  await openclaw.start();
  // The same key once more, now after a restart, when the gateway knows the run only from its
  // file. The transcript must still have exactly two runs, the first message and k1, since the
  // match also compares the length.
  await openclawCommand(...call);
  expect(await openclaw.transcript(session)).toMatchObject([{}, { id: 'k1', added: ['Be kind.'] }]);
});

test('a reload reads every module of the plugin anew', async () => {
  const openclaw = await startOpenClaw();
  const openclawCommand = command(openclaw);
  const seen: unknown[] = [];
  // The void makes the answer undefined, so the plugin gets the plain ok and the test only records
  // what was sent.
  const plugin = await pluginFor({ '/origin': ({ original_sender }) => void seen.push(original_sender) });
  await openclawCommand('plugins', 'install', plugin, ...linking);
  await openclawCommand('plugins', 'enable', 'tavirn-origin');
  await openclawCommand('plugins', 'reload', 'tavirn-origin');
  const session = await openclaw.open({ name: 'design', messageChannel: 'chat', requesterSenderId: 'ann' });
  await openclaw.say(session, 'https://code.example/a/1');
  const file = join(plugin, 'sender.mjs');
  // Changes a module in the copy on disk. Were the old one still in use after the reload, the
  // second message would send the same sender as the first instead of null.
  writeFileSync(file, readFileSync(file, 'utf8').replace('version: 1,', 'version: 2,'));
  await openclawCommand('plugins', 'reload', 'tavirn-origin');
  // The same text again, but without a key of its own, so the gateway makes a new one and the
  // message does run twice.
  await openclaw.say(session, 'https://code.example/a/1');
  expect(seen).toEqual([{ version: 1, channel: 'chat', sender_id: 'ann' }, null]);
});

test('older releases lack what came later', async () => {
  const openclaw = await startOpenClaw({ release: '2026.3.7' });
  const openclawCommand = command(openclaw);
  expect(await openclawCommand('--version')).toBe('OpenClaw 2026.3.7');
  // This release tells the missing path in the error's message, while the later one below also
  // prints a JSON answer with ok false to stdout.
  await expect(openclawCommand('config', 'get', 'plugins', '--json')).rejects.toThrow('Config path not found: plugins');
  expect(await openclawCommand('plugins', '--help')).not.toMatch(/^\s+reload\s/m);
  const access = 'plugins.entries.tavirn-origin.hooks.allowConversationAccess';
  // The setting that the first test relies on is an unknown key to this release.
  await expect(openclawCommand('config', 'set', access, 'true')).rejects.toThrow('Unrecognized key');
  await expect(openclawCommand('plugins', 'install', source, '--link', '--force')).rejects.toThrow('not supported');

  // Only the launcher is rewritten, so the commands that follow act as the later release without a
  // new start of the gateway.
  await openclaw.setRelease('2026.9.6');
  await expect(openclawCommand('config', 'get', 'plugins', '--json')).rejects.toMatchObject({
    stdout: expect.stringContaining('"ok":false'),
  });
  expect(await openclawCommand('plugins', '--help')).toMatch(/^\s+reload <id>\s/m);
  expect(await openclawCommand('config', 'set', '--help')).toMatch(/^\s+--expect-current-json\s/m);
});

test('writes its configuration only over what the caller knows, and fails as planned', async () => {
  const openclaw = await startOpenClaw();
  const openclawCommand = command(openclaw);
  const set = (next: string, expected: string) =>
    openclawCommand('config', 'set', 'plugins.load.paths', next, '--strict-json', '--expect-current-json', expected);
  await openclawCommand('config', 'set', 'plugins.load.paths', '["/a"]');
  // Both expect the value /a, and whichever is written first makes that untrue for the other.
  // Which one wins is open, so the outcomes are sorted before they are compared.
  const results = await Promise.allSettled(['["/b"]', '["/c"]'].map((next) => set(next, '["/a"]')));
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);

  const { hash } = JSON.parse(await openclawCommand('gateway', 'call', 'config.get', '--json'));
  const patch = (baseHash: string) =>
    openclawCommand(
      ...['gateway', 'call', 'config.patch', '--json', '--params'],
      JSON.stringify({ baseHash, raw: '{"plugins":{"load":{"paths":[]}}}' }),
    );
  await patch(hash);
  // The first patch emptied the paths and so changed the hash, which makes the same base outdated.
  await expect(patch(hash)).rejects.toThrow('config changed');

  const saved = 'Plugin "tavirn-origin" installation is saved.';
  await openclaw.fail({ command: 'plugins install', error: saved, exit: 1 });
  await expect(openclawCommand('plugins', 'install', source, ...linking)).rejects.toThrow(saved);
  // The command failed as planned, yet its work was done: the paths were empty before and now hold
  // the source. An exit code of 1 therefore doesn't mean that nothing was installed.
  expect(JSON.parse(await openclawCommand('config', 'get', 'plugins.load.paths', '--json'))).toEqual([source]);
});

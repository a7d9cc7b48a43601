import { statSync, writeFileSync } from 'node:fs';
import { execFileSync } from 'node:child_process';
import { request } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { listenPluginSocket } from './plugin-socket.js';

async function listen(directory = temporaryFolder()) {
  const file = join(directory, 'agent.sock');
  const server = await listenPluginSocket({
    directory,
    file,
    endpoints: ['/policy'],
    dispatch: async (endpoint, input) => {
      if (input === 'fail') throw new Error('refused: hush');
      return { endpoint, input };
    },
    safeError: (error) => String((error as Error).message).replace('hush', '[REDACTED]'),
  });
  onTestFinished(() => void server.close());
  const post = (path: string, body: string, method = 'POST') =>
    new Promise<{ status?: number; text: string }>((done, failed) => {
      const call = request({ socketPath: file, path, method, agent: false }, (answer) => {
        let text = '';
        answer.on('data', (chunk) => (text += String(chunk)));
        answer.on('end', () => done({ status: answer.statusCode, text }));
      });
      call.on('error', failed);
      call.end(body);
    });
  return { file, post };
}

test('answers its own paths only, with failures that are safe to leave', async () => {
  const { file, post } = await listen();
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(await post('/policy', '{"a":1}')).toEqual({ status: 200, text: '{"endpoint":"/policy","input":{"a":1}}' });
  expect(await post('/policy', '"fail"')).toEqual({ status: 400, text: '{"error":"refused: [REDACTED]"}' });
  expect(await post('/policy?x', '{}')).toEqual({ status: 404, text: '' });
  expect(await post('/policy', '', 'GET')).toEqual({ status: 404, text: '' });
  const largest = JSON.stringify('x'.repeat(16_382));
  expect((await post('/policy', largest)).status).toBe(200);
  expect(await post('/policy', ' ' + largest)).toEqual({ status: 400, text: '{"error":"binding_request_too_large"}' });
  expect((await post('/policy', 'x'.repeat(3_000_000))).text).toBe('{"error":"binding_request_too_large"}');
});

test('replaces the socket of a crashed run, but nothing else that stands in its place', async () => {
  const directory = temporaryFolder();
  // Ended without closing, a server leaves its socket file behind.
  const script = `require('net').createServer().listen(${JSON.stringify(join(directory, 'agent.sock'))}, () => process.kill(process.pid, 'SIGKILL'))`;
  expect(() => execFileSync(process.execPath, ['-e', script])).toThrow();
  const { post } = await listen(directory);
  expect((await post('/policy', '1')).status).toBe(200);

  const taken = temporaryFolder();
  writeFileSync(join(taken, 'agent.sock'), 'mine');
  await expect(listen(taken)).rejects.toThrow('agent_socket_path_conflict');
});

import { createServer } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { withCodexControl } from './control.js';

test('what Codex says besides its answers may be anything', async () => {
  const path = join(temporaryFolder(), 'codex.sock');
  const server = createServer();
  const sockets = new WebSocketServer({ server });
  sockets.on('connection', (socket) => {
    socket.on('message', (data: Buffer) => {
      const { id } = JSON.parse(data.toString()) as { id?: number };
      for (const text of ['{"ok"', 'null', '[]', JSON.stringify({ id, result: id })]) socket.send(text);
    });
  });
  await new Promise<void>((done) => void server.listen(path, done));
  onTestFinished(() => void server.close());
  expect(await withCodexControl(path, ({ call }) => call('thread/read', {}))).toBe(2);
});

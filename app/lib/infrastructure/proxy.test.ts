import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { throughProxy } from './proxy.js';

test('a request has the socket of its tunnel before anything can wait on it', async () => {
  const proxy = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void proxy.close());
  await once(proxy, 'listening');
  const { agent } = throughProxy(`127.0.0.1:${(proxy.address() as AddressInfo).port}`, () => false);
  const request = new Promise<Socket>((taken) => {
    agent.createConnection({ host: 'service.example' }, (_error, socket) => taken(socket as Socket));
  });
  const [, tunnel] = (await once(proxy, 'connect')) as [unknown, Socket];
  tunnel.write('HTTP/1.1 200 OK\r\n\r\n');
  const socket = await request;
  onTestFinished(() => {
    socket.destroy();
    tunnel.destroy();
  });
  expect(socket.connecting).toBe(true);
  const [hello] = (await once(tunnel, 'data')) as [Buffer];
  expect(hello[0]).toBe(22);
});

import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer, request as forward } from 'node:http';
import { connect, type AddressInfo, type Socket } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { onTestFinished } from 'vitest';
import { temporaryFolder } from './temporary.js';
import { tlsServer } from './tls-server.js';

const outside = 'https://service.example';

/** Only its proxy finds the service, by a name whose certificate nobody trusts but the company. */
export async function companyNetwork(service: string, protocol: 'http' | 'https' = 'http') {
  const { host, port } = new URL(service);
  const { server, certificate, origin } = await tlsServer();
  server.on('request', (request, response) => {
    const { method, url, headers } = request;
    const call = forward(service + url, { method, headers: { ...headers, host } }, (answer) => {
      let text = '';
      answer.setEncoding('utf8').on('data', (part: string) => (text += part));
      answer.on('end', () => response.writeHead(answer.statusCode!).end(text.replaceAll(service, outside)));
    });
    pipeline(request, call, () => {});
  });
  server.on('upgrade', ({ url, headers }, socket: Socket) => {
    const inner = connect(Number(port), '127.0.0.1');
    const lines = Object.entries({ ...headers, host }).map(([name, value]) => `${name}: ${String(value)}\r\n`);
    inner.write(`GET ${url} HTTP/1.1\r\n${lines.join('')}\r\n`);
    pipeline(socket, inner, socket, () => {});
  });

  const tunnels: string[] = [];
  const sockets: Socket[] = [];
  const login = `Basic ${Buffer.from('mara:p@ss%').toString('base64')}`;
  const secured = protocol === 'https' ? await tlsServer('DNS:localhost') : undefined;
  const proxy = secured?.server ?? createServer().listen(0, '127.0.0.1');
  proxy.on('connect', ({ url, headers }, socket: Socket) => {
    sockets.push(socket);
    if (headers['proxy-authorization'] !== login) return socket.end('HTTP/1.1 407 Login Required\r\n\r\n');
    tunnels.push(url!);
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    pipeline(socket, connect(Number(new URL(origin).port), '127.0.0.1'), socket, () => {});
  });
  if (!secured) await once(proxy, 'listening');
  onTestFinished(async () => {
    for (const socket of sockets) socket.destroy();
    await new Promise((closed) => proxy.close(closed));
  });

  const authority = join(temporaryFolder(), 'company.pem');
  writeFileSync(authority, [certificate, secured?.certificate ?? ''].join('\n'));
  const { port: entry } = proxy.address() as AddressInfo;
  const address = (password: string) => `${protocol}://mara:${password}@localhost:${entry}`;
  return {
    url: outside,
    /** What its proxy was asked for. */
    tunnels,
    environment: (password = 'p%40ss%') => ({
      HTTPS_PROXY: address(password),
      NODE_EXTRA_CA_CERTS: authority,
      // Whoever runs the tests may have settings of their own.
      ...{ https_proxy: '', no_proxy: '', NO_PROXY: '' },
    }),
  };
}

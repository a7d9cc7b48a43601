/*
 * Starts an HTTPS server on a free local port, with a self-signed certificate that the `openssl`
 * program makes in a temporary folder. The certificate is returned so that a client can be told to
 * trust it.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { readFileSync } from 'node:fs';
import { onTestFinished } from 'vitest';
import { temporaryFolder } from './temporary.js';

/** An HTTPS server with a certificate of its own, which goes with the test. */
export async function tlsServer(names = 'IP:127.0.0.1,DNS:service.example') {
  const folder = temporaryFolder();
  const file = (name: string) => join(folder, name);
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-keyout', file('key')];
  // Clients check the host against these names, so one that is missing here is refused despite a
  // trusted certificate.
  const subject = ['-subj', '/CN=localhost', '-addext', `subjectAltName=${names}`];
  execFileSync('openssl', ['req', '-x509', ...key, ...subject, '-out', file('certificate')], { stdio: 'ignore' });
  const certificate = readFileSync(file('certificate'));
  // Port 0 lets the system choose; the number is known only once the server listens.
  const server = createServer({ key: readFileSync(file('key')), cert: certificate }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(async () => {
    // Otherwise close would wait for connections still in use.
    server.closeAllConnections();
    await new Promise((closed) => server.close(closed));
  });
  return { server, certificate, origin: `https://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

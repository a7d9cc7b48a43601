import type { IncomingMessage, ServerResponse } from 'node:http';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { loopback } from '../../../../../test/support/loopback.js';
import { tlsServer } from '../../../../../test/support/tls-server.js';
import { gitlabRequest } from './gitlab-client.js';
import type { Resolve } from './private-lookup.js';

const token = 'glpat-ann';
let asked: IncomingMessage[];
let answer: (response: ServerResponse) => void;
let instance: string;

beforeEach(async () => {
  asked = [];
  instance = `${await loopback((request, response) => {
    asked.push(request);
    answer(response);
  })}/git`;
});

test('a read carries the token, and ids come back with all their digits', async () => {
  answer = (response) => response.end('{"id": 12345678901234567890}');
  const user = await gitlabRequest({ instance: `${instance}/`, token }, '/user');
  expect(user).toEqual({ id: '12345678901234567890' });
  expect(asked[0]).toMatchObject({ url: '/git/api/v4/user', headers: { 'private-token': token } });
});

test.each([
  [{ date: 'Mon, 05 Jan 2026 09:00:00 GMT' }, ['2026-01-05T09:00:00.000Z']],
  [{ date: 'Mon, 05 Jan 2026 09:00:00 GMT', age: '3600' }, ['2026-01-05T10:00:00.000Z']],
  [{ date: 'today' }, []],
])('the head %j tells the time %j', async (head, expected) => {
  const times: string[] = [];
  answer = (response) => response.writeHead(200, head).end('{}');
  const onTime = (time: number) => times.push(new Date(time).toISOString());
  await gitlabRequest({ instance, token }, '/version', { onTime });
  expect(times).toEqual(expected);
});

test.each([
  [{ instance: 'http://git.example.com' }, '/user', 'gitlab_http_private_required'],
  [{ token: '' }, '/user', 'gitlab_authorization_required'],
  [{ token: 'glpat\nx: y' }, '/user', 'gitlab_authorization_required'],
  [{ ca: 'no certificate' }, '/user', 'invalid_gitlab_ca'],
  [{ ca: '-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----' }, '/user', 'invalid_gitlab_ca'],
  [{}, '/groups/1', 'invalid_gitlab_endpoint'],
  [{}, '/users', 'invalid_gitlab_endpoint'],
  [{}, '/projects/a%2E%2E', 'invalid_gitlab_endpoint'],
  [{}, '/projects/../user', 'invalid_gitlab_endpoint'],
])('%j at %s fails with %s before anybody is asked', async (change, path, code) => {
  await expect(gitlabRequest({ instance, token, ...change }, path)).rejects.toThrow(code);
  expect(asked).toEqual([]);
});

const mebibytes = 4 * 1024 * 1024;
const status =
  (code: number, location = '/') =>
  (response: ServerResponse) =>
    response.writeHead(code, { location }).end('{}');

test.each<[string, (response: ServerResponse) => unknown, string]>([
  ['401', status(401), 'gitlab_authorization_required'],
  ['404', status(404), 'gitlab_object_unavailable'],
  ['429', status(429), 'gitlab_rate_limited'],
  ['a redirect', status(301), 'gitlab_api_unavailable'],
  ['a project that has moved', status(301, '/api/v4/projects/5'), 'gitlab_project_identity_mismatch'],
  ['a page', (response) => response.end('<html>'), 'gitlab_invalid_response'],
  ['too much', (response) => response.end(`"${' '.repeat(mebibytes - 1)}"`), 'gitlab_response_too_large'],
  [
    'half an answer',
    (response) => response.writeHead(200, { 'content-length': 9 }).write('{', () => response.destroy()),
    'gitlab_network_unavailable',
  ],
])('%s fails with its own code', async (_, given, code) => {
  answer = given;
  await expect(gitlabRequest({ instance, token }, '/version')).rejects.toThrow(code);
  expect(asked).toHaveLength(1);
});

const begun = (response: ServerResponse) => void response.writeHead(200).write('[');

test.each<[string, (response: ServerResponse) => void, string, string]>([
  ['whoever never answers', () => {}, '/projects/5/notes?per_page=100&page=1', 'gitlab_network_unavailable'],
  ['a slow list', begun, '/projects/5/notes?per_page=10&page=1', 'gitlab_response_too_large'],
  ['a slow list of one', begun, '/projects/5/notes?per_page=1&page=10', 'gitlab_network_unavailable'],
  ['anything else that is slow', begun, '/version', 'gitlab_network_unavailable'],
])('%s is given up', async (_, given, path, code) => {
  answer = given;
  await expect(gitlabRequest({ instance, token }, path, { timeout: 300 })).rejects.toThrow(code);
});

test('the largest answer is taken, and a caller who gives up need not wait', async () => {
  answer = (response) => response.end(`"${' '.repeat(mebibytes - 2)}"`);
  expect(await gitlabRequest({ instance, token }, '/version')).toHaveLength(mebibytes - 2);
  const controller = new AbortController();
  answer = (response) => response.writeHead(200).write('[', () => controller.abort());
  const given = gitlabRequest({ instance, token }, '/projects?per_page=100', { signal: controller.signal });
  await expect(given).rejects.toThrow('gitlab_request_cancelled');
});

test.each([
  [['127.0.0.1'], 'ok'],
  [['127.0.0.1', '93.184.216.34'], 'gitlab_http_private_required'],
  [[], 'gitlab_http_private_required'],
])('a local name that leads to %j: %s', async (addresses, outcome) => {
  const dnsLookup: Resolve = (_host, _options, done) =>
    done(
      null,
      addresses.map((address) => ({ address, family: 4 })),
    );
  answer = (response) => response.end('"ok"');
  const local = instance.replace('127.0.0.1', 'git.lan');
  const given = gitlabRequest({ instance: local, token }, '/user', { dnsLookup });
  expect(await given.catch((error: Error) => error.message)).toBe(outcome);
});

test("a company's own certificate is trusted where it was given", async () => {
  const { server, certificate, origin } = await tlsServer();
  // Whoever has switched the check off for another program hasn't done so for the token.
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  onTestFinished(() => void vi.unstubAllEnvs());
  server.on('request', (_, response: ServerResponse) => response.end('{"version":"17.1"}'));
  await expect(gitlabRequest({ instance: origin, token, ca: ' ' }, '/version')).rejects.toThrow(
    'gitlab_network_unavailable',
  );
  const ca = certificate.toString();
  expect(await gitlabRequest({ instance: origin, token, ca }, '/version')).toEqual({ version: '17.1' });
});

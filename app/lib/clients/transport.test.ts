import type { IncomingMessage } from 'node:http';
import { expect, test } from 'vitest';
import { loopback } from '../../../test/support/loopback.js';
import { createReviewRequest, request } from './transport.js';

const key = 'k'.repeat(32);

function answering(status: number, body: string): Promise<string> {
  return loopback((_, response) => response.writeHead(status).end(body));
}

test('reads without data and changes with data', async () => {
  const calls: unknown[] = [];
  const origin = await loopback((message: IncomingMessage, response) => {
    const { method, url, headers } = message;
    let body = '';
    message.on('data', (chunk) => (body += chunk));
    message.on('end', () => {
      const { authorization, 'content-type': type, 'x-tavirn-device': device } = headers;
      calls.push([method, url, body, authorization, type, device]);
      response.end('{"ok":true}');
    });
  });
  expect(await request(origin, key, '/api/v1/state?page=1', undefined, '')).toEqual({ ok: true });
  await request(origin, key, '/api/v1/default', {}, 'device-1');
  expect(calls).toEqual([
    ['GET', '/api/v1/state?page=1', '', `Bearer ${key}`, 'application/json', undefined],
    ['POST', '/api/v1/default', '{}', `Bearer ${key}`, 'application/json', 'device-1'],
  ]);
});

test.each([
  [502, '<html>Bad gateway</html>', { message: 'invalid_service_response' }],
  [204, '', { message: 'invalid_service_response' }],
  [404, '{"error":"not_found"}', { message: 'not_found', status: 404 }],
  [409, '{"data":{"error":"inner"},"error":"outer"}', { message: 'inner', status: 409 }],
  [400, '{"error":true,"statusMessage":"bad_input"}', { message: 'bad_input', status: 400 }],
  [400, '{"error":"bad_input: Bearer kkkk"}', { message: 'bad_input', status: 400 }],
  [400, '{"error":"No such key: kkkk"}', { message: 'server_http_400', status: 400 }],
  [500, '{}', { message: 'server_http_500', status: 500 }],
  [500, 'null', { message: 'server_http_500', status: 500 }],
  [
    503,
    '{"error":"service_maintenance","serviceStatus":{"version":4}}',
    { message: 'service_maintenance', status: 503, serviceStatus: { version: 4 } },
  ],
])('a %i answer of %s', async (status, body, failure) => {
  await expect(request(await answering(status, body), key, '/api/v1/state')).rejects.toMatchObject(failure);
});

test('twenty waiting comments may be long', async () => {
  const comments = Array.from({ length: 20 }, () => 'x'.repeat(256 * 1024));
  expect(await request(await answering(200, JSON.stringify(comments)), key, '/api/v1/state')).toEqual(comments);
});

test('each kind of call keeps to its own paths', async () => {
  const origin = await answering(200, '[]');
  const review = createReviewRequest((path, data) =>
    path === '/api/collaboration/v1/spaces' && data ? 'review-create' : undefined,
  );
  expect(await review(origin, key, '/api/collaboration/v1/spaces', {})).toEqual([]);
  await expect(review(origin, key, '/api/collaboration/v1/spaces')).rejects.toThrow('invalid_api_path');
  await expect(request(origin, key, '/api/collaboration/v1/spaces', {})).rejects.toThrow('invalid_api_path');
});

/*
 * Tests which service calls an agent's operation may make, and what happens when its lease ends.
 * `setUp` builds a client whose lease stands for the named operation and whose session raises no
 * objection, so a refusal comes from the list of allowed calls or from the lease. `send` is a
 * mock, which shows whether a request got through.
 */
import { expect, test, vi } from 'vitest';
import type { LoginSession, Owner } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { OperationLease } from '../../contracts/operations.js';
import { createArtifactCallbackClient } from './artifact-callback.js';

const owner = { baseURL: 'https://service.example', key: 'key', deviceId: 'one' } as Owner;

function setUp(name: string) {
  const release = new AbortController();
  // A lease is a function with a signal: calling it releases the lease and aborts the signal.
  const lease = Object.assign(() => release.abort(), { signal: release.signal, exclusive() {} }) as OperationLease;
  const send = vi.fn(async (): Promise<unknown> => 'answer');
  const client = createArtifactCallbackClient({
    // The name returned here selects the allowed calls.
    assertLease({ signal }) {
      if (signal.aborted) throw new Failure('operation_lease_released');
      return name;
    },
    assertAvailable: () => {},
    session: {
      ensure: async () => {},
      isCurrent: () => true,
      assert() {},
      reject: () => false,
    } as unknown as LoginSession,
    epoch: () => 1,
    send,
    // The class is what follows the prefix: `/api/collaboration/review-read` gives `review-read`,
    // and other paths give undefined.
    reviewOperation: (path) => /^\/api\/collaboration\/(.+)/.exec(path)?.[1],
  });
  return { lease, send, request: (path: string, data?: unknown) => client.request(lease, owner, path, data) };
}

const bind = '/api/v1/artifact-bindings/bind';

// Data decides the method: undefined makes a GET and `{}` a POST. Calls are compared as whole
// strings, so `?x` is enough to be refused. `receiver-start` has no entry in the list and may call
// nothing, not even the capabilities.
test.each([
  ['origin', bind, {}, true],
  ['origin', bind, undefined, false],
  ['origin', `${bind}?x`, {}, false],
  ['origin', '/api/v1/account', undefined, false],
  ['reply', bind, {}, false],
  ['reply', '/api/v1/artifact-bindings/reply', {}, true],
  ['review-create', '/api/v1/capabilities', undefined, true],
  ['review-create', '/api/collaboration/review-read', undefined, true],
  ['review-create', '/api/collaboration/review-result', undefined, false],
  ['review-read', '/api/collaboration/review-result', undefined, true],
  ['review-read', '/api/collaboration/review-create', {}, false],
  ['review-result', '/api/collaboration/review-read', undefined, false],
  ['receiver-start', '/api/v1/capabilities', undefined, false],
])('"%s" calls %s %j: %s', async (name, path, data, allowed) => {
  const { request, send } = setUp(name);
  if (allowed) expect(await request(path, data)).toBe('answer');
  else await expect(request(path, data)).rejects.toThrow('invalid_plugin_request');
  // A refused call must fail before anything is sent.
  expect(send).toHaveBeenCalledTimes(allowed ? 1 : 0);
});

test('a lease that ends during the call takes its answer along', async () => {
  const { request, send, lease } = setUp('origin');
  // The lease ends while `send` is running, so the answer arrives for a lease that is no longer
  // held.
  send.mockImplementation(async () => lease());
  await expect(request(bind, {})).rejects.toThrow('operation_lease_released');
  // This request fails at the first check of the lease, which is why `send` stays at one call.
  await expect(request(bind, {})).rejects.toThrow('operation_lease_released');
  expect(send).toHaveBeenCalledOnce();
});

/*
 * Checks how the session keeps its verdict on a stored login while verifications succeed, fail or
 * are overtaken by another login. Each verification hangs until the test settles it through
 * `proofs`, which lets a test act while one is in flight. The tests follow the verdict through
 * `state`, `checked` and the two callbacks, with the revision showing whether something changed.
 */
import { expect, test, vi } from 'vitest';
import type { Owner } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import { createCredentialSession } from './credential-session.js';

function prepared() {
  const current: { profile: Owner | null } = {
    profile: { baseURL: 'https://tavirn.example', key: 'first', spaceId: 'space', accountId: 'me', deviceId: 'device' },
  };
  const proofs: { resolve(): void; reject(error: Error): void }[] = [];
  const onInvalidated = vi.fn();
  const onChecked = vi.fn();
  const session = createCredentialSession({
    getProfile: () => current.profile,
    verify: () => new Promise<void>((resolve, reject) => proofs.push({ resolve, reject })),
    onInvalidated,
    onChecked,
  });
  // Puts a new object in place, as the session compares fields and also keeps the newest object.
  const change = (profile: Partial<Owner>) => (current.profile = { ...current.profile!, ...profile });
  return { session, proofs, onInvalidated, onChecked, change, current };
}

test('many ask, one verification answers', async () => {
  const { session, proofs, change } = prepared();
  const { revision } = session.state;
  const asked = [session.ensure(), session.ensure(), session.ensure()];
  // `verify` is called a microtask after `ensure`, so the test must wait for the proof to appear.
  await expect.poll(() => proofs.length).toBeGreaterThan(0);
  expect(session.checked).toBe(false);
  proofs[0]!.resolve();
  await Promise.all(asked);
  await session.ensure();
  expect(proofs).toHaveLength(1);
  expect(session.state).toEqual({ connected: true, rejected: false, revision });

  // Another device id is still the same login: the verdict stays, and just the revision moves.
  change({ deviceId: 'routed' });
  expect(session.state).toEqual({ connected: true, rejected: false, revision: revision + 1 });
});

test('a check without an answer is news once, and an answer after it again', async () => {
  const { session, proofs, onChecked } = prepared();
  const check = async (settle: (proof: (typeof proofs)[number]) => void) => {
    const asked = session.ensure().catch(() => {});
    await expect.poll(() => proofs).toHaveLength(1);
    // Popping empties the list, so the next round waits for a verification of its own.
    settle(proofs.pop()!);
    await asked;
    return [session.checked, session.state.connected, onChecked.mock.calls.length];
  };
  const fail = (proof: (typeof proofs)[number]) => proof.reject(new Failure('service_timeout'));
  // The timeout leaves the login unverified but checked. Repeating it keeps the callback count at
  // 1, and the later success raises it to 2.
  expect(await check(fail)).toEqual([true, false, 1]);
  expect(await check(fail)).toEqual([true, false, 1]);
  expect(await check((proof) => proof.resolve())).toEqual([true, true, 2]);
});

test('a proof for the old key says nothing about the new one', async () => {
  const { session, proofs, change } = prepared();
  const asked = session.ensure();
  await expect.poll(() => proofs.length).toBeGreaterThan(0);
  change({ key: 'second' });
  proofs[0]!.resolve();
  await expect(asked).rejects.toThrow('selected_service_or_space_changed');
  expect(() => session.assert()).toThrow('login_verification_required');
});

// Code and status count together: `api_key_invalid` rejects the login with 401 but not with 403,
// and a 401 with `login_expired` doesn't either.
test.each([
  [new Failure('api_key_invalid', { status: 401 }), true],
  [new Failure('account_deleted', { status: 401 }), true],
  [new Failure('account_identity_changed'), true],
  [new Failure('api_key_invalid', { status: 403 }), false],
  [new Failure('login_expired', { status: 401 }), false],
  [new DOMException('', 'TimeoutError'), false],
])('%s rejects the login: %s', async (error, rejects) => {
  const { session, proofs, onInvalidated, change, current } = prepared();
  const { revision } = session.state;
  const asked = session.ensure();
  await expect.poll(() => proofs.length).toBeGreaterThan(0);
  proofs[0]!.reject(error);
  await expect(asked).rejects.toBe(error);
  // False in every row: the refusal was already handled by the verification, or the error is no
  // refusal at all.
  expect(session.reject(error, current.profile!)).toBe(false);
  expect(session.state).toEqual({ connected: false, rejected: rejects, revision: revision + Number(rejects) });
  expect(onInvalidated).toHaveBeenCalledTimes(Number(rejects));
  expect(session.checked).toBe(true);

  const old = current.profile!;
  change({ key: 'second' });
  // A refusal of the former key must not touch the new login, which is simply unverified.
  expect(session.reject(error, old)).toBe(false);
  expect(() => session.assert()).toThrow('login_verification_required');
  // A copy is accepted because owners are compared by their fields.
  session.accept({ ...current.profile! });
  session.assert();
});

import { expect, test } from 'vitest';
import { nextStep, type Look, type Waits } from './waits.js';

const none: Waits = { scope: false, cancellation: false, wasAuthorized: false, authorizing: false };
const revoking: Waits = { ...none, cancellation: true, wasAuthorized: true, userId: 7 };
const mara = { authorized: true, user: 7, revoked: false };
const lost = { authorized: false, user: 7, revoked: false };

test.each<[what: string, Waits, Look, ReturnType<typeof nextStep>]>([
  ['time only reads while the scope is changed', { ...none, scope: true }, { returned: false }, { ask: 'read' }],
  [
    'the return from there synchronizes once',
    { ...none, scope: true },
    { returned: true },
    { ask: 'synchronize', waits: { scope: false } },
  ],
  ['a revocation is asked about at GitHub first', revoking, { returned: false }, { ask: 'probe' }],
  ['then at the service', revoking, { returned: false, gone: true }, { ask: 'read' }],
  ['both agree: it ends here too', revoking, { returned: false, gone: true, account: lost }, { ask: 'disconnect' }],
  [
    'the service still has it: go on waiting',
    revoking,
    { returned: false, gone: true, account: mara },
    { waits: { authorizing: false } },
  ],
  [
    'somebody else is connected by now: nothing of theirs is ended',
    revoking,
    { returned: false, gone: true, account: { ...lost, user: 8 } },
    { waits: { cancellation: false } },
  ],
  [
    'nobody is: neither',
    revoking,
    { returned: false, gone: true, account: { ...lost, user: '' } },
    { waits: { cancellation: false } },
  ],
  [
    'it was over before, and GitHub says who ended it',
    { ...revoking, wasAuthorized: false },
    { returned: true, gone: true, account: { ...lost, revoked: true } },
    { ask: 'disconnect' },
  ],
  [
    'it was over before, for another reason',
    { ...revoking, wasAuthorized: false },
    { returned: false, gone: true, account: lost },
    { waits: {} },
  ],
  [
    'back without having revoked',
    revoking,
    { returned: true, gone: false, account: mara },
    { waits: { authorizing: false, scope: false, cancellation: false } },
  ],
  [
    'authorized at last',
    { ...none, authorizing: true },
    { returned: false, account: mara },
    { waits: { authorizing: false } },
  ],
])('%s', (_, waits, look, step) => {
  expect(nextStep(waits, look)).toEqual(step);
});

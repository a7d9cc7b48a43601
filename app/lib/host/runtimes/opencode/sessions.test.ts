import { expect, test } from 'vitest';
import { openCodeOutcome, type OpenCodeMessage } from './sessions.js';

const user = (id: string): OpenCodeMessage => ({ id, type: 'user' });
const said = (finish: string): OpenCodeMessage => ({ id: '', type: 'assistant', finish });
const idle = (outcome: OpenCodeMessage['outcome']): OpenCodeMessage => ({ id: '', type: 'idle', outcome });
const earlier = [user('a'), said('stop'), idle('succeeded')];

test.each<[string, string, OpenCodeMessage[]]>([
  ['is queued', 'pending', earlier],
  ['has begun', 'pending', [...earlier, user('m')]],
  ['calls tools', 'pending', [user('m'), said('tool-calls')]],
  ['is answered, with another one behind it', 'ok', [user('m'), said('stop'), user('b')]],
  ['is answered after a remark of the user', 'ok', [user('m'), said('tool-calls'), user('b'), said('stop')]],
  ['failed, before another one was answered', 'error', [user('m'), said('error'), idle('failed'), ...earlier]],
  ['was interrupted', 'error', [user('m'), said('error'), idle('interrupted')]],
  ['ended without a last word', 'ok', [user('m'), said('tool-calls'), idle('succeeded')]],
])('a message that %s counts as %s', (_what, status, messages) => {
  expect(openCodeOutcome(messages, 'm').status).toBe(status);
});

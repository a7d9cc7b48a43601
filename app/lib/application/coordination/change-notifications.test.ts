/*
 * Publishes hints against a changeable account and looks at what subscribers receive once the
 * scheduled flush has run. `setUp` subscribes a recorder first, so `heard` holds the delivered
 * changes in order. Publishing only queues, so each test awaits `delivered()` before it checks a
 * delivery.
 */
import { expect, it, vi } from 'vitest';
import { validAppChange, type AppChange } from '../../contracts/app-change.js';
import { createChangeNotifications } from './change-notifications.js';

function setUp() {
  const state = { scope: 'first account' };
  const changes = createChangeNotifications({ scope: () => state.scope, streamId: '0f'.repeat(16) });
  const heard: AppChange[] = [];
  changes.subscribe((change) => void heard.push(change));
  return { ...changes, state, heard };
}
/**
 * An immediate comes after the pending ticks and promise jobs, and so after the flush.
 */
const delivered = () => new Promise(setImmediate);

it('delivers one hint for each type, in the order of the last publish', async () => {
  const { publish, heard } = setUp();
  publish('agents.changed');
  publish('events.changed');
  // Lets a promise job pass between the publishes: the flush must still be waiting, so that
  // sequence 3 replaces sequence 1.
  await Promise.resolve();
  publish('agents.changed');
  await delivered();
  expect(heard.map(({ type, sequence }) => [type, sequence])).toEqual([
    ['events.changed', 2],
    ['agents.changed', 3],
  ]);
  expect(heard.every(validAppChange)).toBe(true);
});

// Once two publishes disagree, the entity stays dropped: after feishu and lark the pending hint
// has none, so a further lark differs from it too.
it.each([
  [['feishu'], 'feishu'],
  [['feishu', 'feishu'], 'feishu'],
  [['feishu', 'lark'], undefined],
  [['feishu', 'lark', 'lark'], undefined],
  [[undefined, 'feishu'], undefined],
  [[''], undefined],
])('merges the entities %j into %j', async (entities, merged) => {
  const { publish, heard } = setUp();
  for (const entity of entities) publish('connections.changed', entity);
  await delivered();
  expect(heard.map(({ entityId }) => entityId)).toEqual([merged]);
});

it('drops what was published for another account', async () => {
  const { publish, state, heard } = setUp();
  publish('events.changed');
  publish('connections.changed', 'feishu');
  state.scope = 'second account';
  // The pending hint belongs to the other account, so it is replaced without a comparison of
  // entities, and lark survives.
  publish('connections.changed', 'lark');
  await delivered();
  expect(heard).toMatchObject([{ type: 'connections.changed', entityId: 'lark', scope: 'second account' }]);
});

it('keeps listeners apart', async () => {
  const { publish, subscribe } = setUp();
  const last = vi.fn();
  subscribe(() => {
    throw new Error('listener_failed');
  });
  subscribe(() => Promise.reject(new Error('listener_failed')));
  // Runs before the turn of `second`, which is in the copied list of listeners but no longer in
  // the set.
  subscribe(() => removeSecond());
  const second = vi.fn();
  const removeSecond = subscribe(second);
  subscribe(last);
  publish('rules.changed');
  await delivered();
  expect(second).not.toHaveBeenCalled();
  expect(last).toHaveBeenCalledOnce();
});

it('refuses a hint that the window would refuse', () => {
  const { publish } = setUp();
  publish('connections.changed', 'x'.repeat(300));
  for (const [type, entity] of [
    ['weather.changed'],
    ['connections.changed', 'x'.repeat(301)],
    ['connections.changed', null],
  ] as unknown as Parameters<typeof publish>[]) {
    expect(() => publish(type, entity)).toThrow('invalid_change_notification');
  }
});

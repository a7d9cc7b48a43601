/*
 * Checks how organisations and their workspaces are read in rounds, how workspaces are labelled,
 * and which resources are still offered. The reading test runs against a small fake service that
 * records which reads were started together, so both the order and the number of simultaneous
 * reads can be compared. The other tests call plain functions with handmade rows.
 */
import { expect, test } from 'vitest';
import type { ReceivingScope, SelectionPage } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import { displayLanguage } from '../../../foundation/translation.js';
import { offeredResources, readOrganisations, workspaceOptions, type ReadSelections } from './workspaces.js';

/** A service with nine organisations on two pages. The third has two pages of workspaces. */
function service() {
  const batches: string[][] = [];
  let batch: string[] | undefined;
  const organisations = (from: number, to: number) =>
    Array.from({ length: to - from + 1 }, (_, index) => ({ id: `o${from + index}`, name: `Studio ${from + index}` }));
  const read: ReadSelections = async ({ cursor = '', account_id }) => {
    // The first read of a round opens a batch, and a timeout closes it; reads started before that
    // timeout fires join the same batch.
    if (!batch) {
      batches.push((batch = []));
      setTimeout(() => (batch = undefined));
    }
    batch.push([account_id, cursor].filter(Boolean).join(' ') || 'organisations');
    // This timeout is set after the one that closes the batch, so whatever is read upon the answer
    // falls into a new batch.
    await new Promise((done) => setTimeout(done));
    if (!account_id) {
      return cursor ? { rows: organisations(9, 9) } : { rows: organisations(1, 8), next: 'second' };
    }
    // The id carries the cursor: `w` on the first page, `wmore` on the second one of `o3`.
    const page: SelectionPage = { rows: [{ id: `w${cursor}`, name: 'Films' }] };
    return account_id === 'o3' && !cursor ? { ...page, next: 'more' } : page;
  };
  return { read, batches };
}

test('organisations are read four at a time, and those that go on come before the next ones', async () => {
  const { read, batches } = service();
  const first = await readOrganisations(read);
  const second = await readOrganisations(read, first.next!);
  const third = await readOrganisations(read, second.next!);
  // The second call reads only `o3 more`, since the rest of a known organisation comes before the
  // page `second`; the third call then reads that page and `o9`.
  expect(batches).toEqual([
    ['organisations'],
    ['o1', 'o2', 'o3', 'o4'],
    ['o5', 'o6', 'o7', 'o8'],
    ['o3 more'],
    ['second'],
    ['o9'],
  ]);
  expect([first, second, third].map(({ rows }) => rows.length)).toEqual([8, 1, 1]);
  // The row's own id joins organisation and workspace, while `workspace_id` keeps the one the
  // service knows.
  expect(second.rows[0]).toMatchObject({ id: 'o3:wmore', workspace_id: 'wmore', account_id: 'o3' });
  expect(third.next).toBeUndefined();
});

test('workspaces say whose they are once there are several organisations', () => {
  displayLanguage.value = 'en';
  const films = (account_id: string, organization?: string) => ({
    id: `${account_id}:films`,
    workspace_id: 'films',
    name: 'Films',
    account_id,
    organization,
  });
  const labels = (...rows: ReturnType<typeof films>[]) =>
    workspaceOptions('frameio', rows)
      .slice(1)
      .map(({ label }) => label);
  expect(labels(films('a', 'Garden'))).toEqual(['Films']);
  // `b` has only its own id as a name and `c` has none, so both are numbered by their place among
  // the organisations: 2 and 3.
  expect(labels(films('a', 'Garden'), films('b', 'b'), films('c'))).toEqual([
    'Films · Garden',
    'Films · Frame.io organization 2',
    'Films · Frame.io organization 3',
  ]);
});

test('what is received already is not offered, unless it belongs to another organisation', () => {
  const scope = (account_id: string, resource_id: string): ReceivingScope => ({
    id: resource_id,
    name: '',
    state: 'live',
    workspace_id: 'films',
    account_id,
    resource_id,
  });
  const workspace = { id: 'a:films', workspace_id: 'films', account_id: 'a' };
  const rows = [{ id: 'roses' }, { id: 'tulips' }];
  // Both scopes lie in a workspace called `films`, but the tulips are received through
  // organisation `b`, so `a` still offers them.
  expect(offeredResources(rows, [scope('a', 'roses'), scope('b', 'tulips')], workspace)).toEqual([{ id: 'tulips' }]);
});

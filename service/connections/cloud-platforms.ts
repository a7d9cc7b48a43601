import type {
  CloudFile,
  LinearTeam,
  SelectionPage,
  SelectionRow,
} from '../../app/lib/contracts/sources/desktop-connections.js';

/** What the account that somebody connects finds at its platforms. */

export const linearTeams: LinearTeam[] = [
  { id: 'team-garden', name: 'Garden', key: 'GRD' },
  { id: 'team-irrigation', name: 'Irrigation', key: 'IRR' },
  { id: 'team-sensors', name: 'Greenhouse sensors', key: 'SEN' },
  { id: 'team-website', name: 'Website', key: 'WEB' },
];

/** What Google's page offers to choose from. */
export const googleFiles: CloudFile[] = [
  { id: 'planting-plan', name: 'Planting plan', subscription: 'active' },
  { id: 'seed-budget', name: 'Seed budget', subscription: 'active' },
  { id: 'open-day', name: 'Open day', subscription: 'active' },
];

const bitbucketWorkspaces: SelectionRow[] = [
  { id: 'garden-club', name: 'Garden club' },
  { id: 'greenhouse', name: 'Greenhouse' },
];

interface Place extends SelectionRow {
  resources: SelectionRow[];
}

const clickupWorkspaces: Place[] = [
  {
    ...{ id: '9001', name: 'Nursery' },
    resources: [
      { id: '86a1', name: 'Order tulip bulbs', detail: 'Autumn' },
      { id: '86a2', name: 'Mend the cold frame', detail: 'Autumn' },
      { id: '86a3', name: 'Label the herbs', detail: 'Spring' },
    ],
  },
  { id: '9002', name: 'Market stall', resources: [{ id: '86b1', name: 'Print price cards' }] },
];

const project = (number: number) => `0b5e7f10-6c1d-4a7e-9d52-00000000000${number}`;
const frameioOrganisations: (SelectionRow & { workspaces: Place[] })[] = [
  {
    ...{ id: 'organisation-1', name: 'Garden films' },
    workspaces: [
      {
        ...{ id: 'workspace-1', name: 'Courses' },
        resources: [
          { id: project(1), name: 'Pruning roses' },
          { id: project(2), name: 'First compost' },
        ],
      },
      { id: 'workspace-2', name: 'Trailers', resources: [{ id: project(3), name: 'Open day' }] },
    ],
  },
  {
    ...{ id: 'organisation-2', name: 'Seed library' },
    workspaces: [{ id: 'workspace-3', name: 'Interviews', resources: [{ id: project(4), name: 'Old apple trees' }] }],
  },
];

/** Every list has two pages if it has two rows. */
export function paged<Row>(rows: readonly Row[], cursor?: unknown): { rows: Row[]; next: string | null } {
  const half = Math.ceil(rows.length / 2);
  if (cursor === 'second') return { rows: rows.slice(half), next: null };
  return { rows: rows.slice(0, half), next: half < rows.length ? 'second' : null };
}

interface Selection {
  cursor?: unknown;
  account_id?: unknown;
  workspace_id?: unknown;
}

const plain = ({ id, name, detail }: SelectionRow): SelectionRow => ({ id, name, ...(detail && { detail }) });

/** The lists to choose from; nothing for what isn't there. */
export function selectionsOf(
  provider: string,
  { cursor, account_id, workspace_id }: Selection,
): SelectionPage | undefined {
  const places =
    provider === 'frameio'
      ? frameioOrganisations.find(({ id }) => id === account_id)?.workspaces
      : provider === 'clickup'
        ? clickupWorkspaces
        : undefined;
  const rows = workspace_id
    ? places?.find(({ id }) => id === workspace_id)?.resources
    : provider === 'bitbucket'
      ? bitbucketWorkspaces
      : provider === 'frameio' && !account_id
        ? frameioOrganisations
        : places;
  return rows && paged(rows.map(plain), cursor);
}

/** What such a selection is called. */
export function nameOf(provider: string, { account_id, workspace_id, resource_id }: Record<string, unknown>) {
  const first = selectionsOf(provider, resource_id ? { account_id, workspace_id } : { account_id });
  const second = selectionsOf(provider, {
    ...(resource_id ? { account_id, workspace_id } : { account_id }),
    cursor: 'second',
  });
  const rows = [...(first?.rows ?? []), ...(second?.rows ?? [])];
  return rows.find(({ id }) => id === (resource_id ?? workspace_id))?.name;
}

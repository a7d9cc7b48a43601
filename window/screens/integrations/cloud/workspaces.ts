/*
 * Reads the workspaces a user can pick from and turns them and their resources into options for
 * select fields. For Frame.io the workspaces lie within organisations, so `readOrganisations`
 * gathers them over several reads and returns a place from which the next call goes on. Each such
 * row gets an id of its own plus the ids the service knows; `addressOf` turns it back into the
 * latter for requests and for comparing with scopes.
 */
import type {
  ReceivingScope,
  SelectionPage,
  SelectionRow,
} from '../../../../app/lib/contracts/sources/desktop-connections.js';
import type { SelectOption } from '../../../components/fields/SelectField.vue';
import { fillTranslated } from '../../../foundation/translation.js';
import type { Page } from './pages.js';

export type PickerProvider = 'clickup' | 'bitbucket' | 'frameio';

export interface Workspace extends SelectionRow {
  /** Of Frame.io: the organisation. */
  account_id?: string;
  organization?: string;
}

export type ReadSelections = (body: {
  cursor?: string;
  account_id?: string;
  workspace_id?: string;
}) => Promise<SelectionPage>;

interface Organisation {
  id: string;
  name?: string;
  cursor?: string;
}

/** How far the organisations have been read, and those whose workspaces go on. */
export interface OrganisationPlace {
  /**
   * The next page of organisations, kept while those in `left` are still being read.
   */
  cursor?: string;
  left: readonly Organisation[];
}

/**
 * The most organisations whose workspaces are requested at the same time.
 */
const atOnce = 4;

/** The next workspaces of all organisations. Those that are known come first, then the next page of organisations. */
export async function readOrganisations(
  read: ReadSelections,
  from: OrganisationPlace = { left: [] },
  current = () => true,
): Promise<Page<Workspace, OrganisationPlace>> {
  let { cursor } = from;
  let open = from.left;
  // A new page of organisations is fetched only when none is left over; otherwise the cursor
  // passes through unchanged.
  if (!open.length) {
    const page = await read(cursor ? { cursor } : {});
    cursor = page.next ?? undefined;
    open = page.rows.map(({ id, name }) => ({ id, name }));
  }
  const rows: Workspace[] = [];
  const left: Organisation[] = [];
  // `current` is asked before each batch, so after it turns false no further batch starts, and the
  // rows read so far are returned.
  for (let first = 0; first < open.length && current(); first += atOnce) {
    const batch = open.slice(first, first + atOnce);
    // The answers keep the order of the batch, which the index below relies on. One failed read
    // rejects the whole call; `from` is not altered, so the same place can be read again.
    const pages = await Promise.all(
      batch.map(({ id, cursor }) => read({ account_id: id, ...(cursor ? { cursor } : {}) })),
    );
    for (const [index, page] of pages.entries()) {
      const { id, name } = batch[index]!;
      if (page.next) left.push({ id, name, cursor: page.next });
      rows.push(
        ...page.rows.map((row) => ({
          ...row,
          id: `${id}:${row.id}`,
          workspace_id: row.id,
          account_id: id,
          organization: name,
        })),
      );
    }
  }
  // There is more if an organisation has further workspaces or further organisations exist; with
  // neither, `next` is undefined and the reading ends.
  return { rows, next: left.length || cursor ? { cursor, left } : undefined };
}

/** How the service calls the workspace. */
export const addressOf = ({ id, workspace_id, account_id }: Workspace) => ({
  workspace_id: workspace_id ?? id,
  ...(account_id ? { account_id } : {}),
});

/**
 * Names that come from the service are shown as they are, not looked up as texts to translate.
 */
const ownText = { translateLabel: false };

export function workspaceOptions(provider: PickerProvider, workspaces: readonly Workspace[]): SelectOption[] {
  // Rows without an `account_id` add nothing here, so their labels never name an organisation.
  const organisations = [...new Set(workspaces.flatMap(({ account_id }) => account_id ?? []))];
  // A name equal to the id counts as missing; the organisation is then numbered from 1 in the
  // order of first appearance.
  const organisationName = ({ account_id = '', organization }: Workspace) =>
    organization && organization !== account_id
      ? organization
      : fillTranslated('Frame.io 组织 {p0}', [organisations.indexOf(account_id) + 1]);
  return [
    { value: '', label: '选择工作区', disabled: provider === 'bitbucket' },
    ...workspaces.map((workspace) => {
      const name = workspace.name || workspace.workspace_id || workspace.id;
      const label = organisations.length > 1 ? `${name} · ${organisationName(workspace)}` : name;
      return { value: workspace.id, label, ...ownText };
    }),
  ];
}

/** What of a workspace can still be added. */
export function offeredResources(
  resources: readonly SelectionRow[],
  scopes: readonly ReceivingScope[],
  workspace: Workspace | undefined,
): SelectionRow[] {
  if (!workspace) return [];
  const { workspace_id, account_id } = addressOf(workspace);
  // The organisation is compared only if the workspace has one; otherwise the workspace id alone
  // decides.
  const added = scopes
    .filter((scope) => scope.workspace_id === workspace_id && (!account_id || scope.account_id === account_id))
    .map(({ resource_id }) => resource_id);
  return resources.filter(({ id }) => !added.includes(id));
}

export const resourceOptions = (provider: PickerProvider, offered: readonly SelectionRow[]): SelectOption[] => [
  { value: '', label: provider === 'frameio' ? '选择项目' : '选择任务' },
  ...offered.map(({ id, name, detail }) => ({
    value: id,
    label: [name || id, detail].filter(Boolean).join(' · '),
    ...ownText,
  })),
];

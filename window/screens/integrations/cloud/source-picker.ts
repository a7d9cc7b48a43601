import { computed, ref, shallowRef, watch } from 'vue';
import type { ReceivingScope, SelectionRow } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import { mergeRows, usePages } from './pages.js';
import {
  addressOf,
  offeredResources,
  readOrganisations,
  resourceOptions,
  workspaceOptions,
  type OrganisationPlace,
  type PickerProvider,
  type ReadSelections,
  type Workspace,
} from './workspaces.js';

interface Deps {
  provider: PickerProvider;
  read: ReadSelections;
  current(): boolean;
  scopes(): readonly ReceivingScope[];
  /** Of Bitbucket: the workspace that delivers now. */
  whole(): ReceivingScope | undefined;
  /** Whenever it changes, there may be other workspaces. */
  revision(): string;
}

/** A choice from the service's lists: a workspace, then a task or project in it. Of Bitbucket, the workspace alone. */
export function useSourcePicker({ provider, read, current, scopes, whole, revision }: Deps) {
  const takesWorkspace = provider === 'bitbucket';

  const workspaces = usePages<Workspace, string | OrganisationPlace>(
    (from) =>
      provider === 'frameio'
        ? readOrganisations(read, from as OrganisationPlace | undefined, current)
        : read(from ? { cursor: from as string } : {}),
    current,
  );
  /** The row itself: a list that is read anew may end before it. */
  const workspace = shallowRef<Workspace>();
  const resources = usePages<SelectionRow>(
    (cursor) => read({ ...addressOf(workspace.value!), ...(cursor ? { cursor } : {}) }),
    current,
  );
  const resource = ref('');

  const listed = computed(() => {
    const inUse = whole();
    return mergeRows<Workspace>(
      inUse?.workspace_id ? [{ id: inUse.workspace_id, name: inUse.name }] : [],
      workspaces.rows.value,
      workspace.value ? [workspace.value] : [],
    );
  });
  const offered = computed(() => offeredResources(resources.rows.value, scopes(), workspace.value));

  function choose(id: string) {
    if (id === (workspace.value?.id ?? '')) return;
    workspace.value = listed.value.find((row) => row.id === id);
    resource.value = '';
    resources.clear();
    if (workspace.value) void resources.read();
  }

  async function readWorkspaces(more = false) {
    await workspaces.read({ more });
    const [only, ...others] = workspaces.rows.value;
    const isAlone = only && !others.length && !workspaces.hasMore.value && !workspaces.error.value;
    if (isAlone && !takesWorkspace && !workspace.value && current()) choose(only.id);
  }

  watch(
    revision,
    () => {
      choose('');
      workspaces.clear();
      void readWorkspaces();
    },
    { immediate: true },
  );
  // Once it was added it is no longer offered.
  watch(offered, (rows) => {
    if (!rows.some(({ id }) => id === resource.value)) resource.value = '';
  });

  return {
    takesWorkspace,
    workspaces,
    resources,
    workspace,
    resource,
    offered,
    choose,
    readWorkspaces,
    workspaceOptions: computed(() => workspaceOptions(provider, listed.value)),
    resourceOptions: computed(() => resourceOptions(provider, offered.value)),
    /** What the service is asked to add. */
    chosen: () => ({ ...addressOf(workspace.value!), resource_id: resource.value }),
  };
}

import { watch } from 'vue';
import type { CloudFile } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import type { CloudPanel } from './cloud-panel.js';
import { usePages } from './pages.js';

interface Facts {
  wanted(): boolean;
  /** Another authorization may bring other files. */
  revision(): unknown;
}

/** The files that the user has granted at Google. */
export function useGoogleFiles({ ask, run, current }: CloudPanel, { wanted, revision }: Facts) {
  const list = usePages<CloudFile>(async () => ({ rows: (await ask('files')).files ?? [] }), current);
  const read = async () => void (wanted() && (await list.read()));
  watch([wanted, revision], read, { immediate: true });
  return {
    ...list,
    read,
    remove: ({ id }: CloudFile) =>
      run(`remove:${id}`, async () => {
        await ask('remove', { file: id });
        list.rows.value = list.rows.value.filter((file) => file.id !== id);
        void read();
      }),
  };
}

export type GoogleFilesList = ReturnType<typeof useGoogleFiles>;

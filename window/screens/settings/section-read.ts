import { onActivated, ref, watch } from 'vue';
import { useStore } from '../../foundation/store.js';

/**
 * Reads when the section opens, and whenever it asks with the function given back. The command runs once at a time, also
 * for a section that is closed by now: whoever asks meanwhile has their turn right after it.
 */
export function useSectionRead(command: string, read: () => unknown): () => void {
  const { state } = useStore();
  const asked = ref(false);
  const ask = () => void (asked.value = true);
  watch(
    () => asked.value && !state.busy[command],
    (due) => {
      if (!due) return;
      asked.value = false;
      void read();
    },
  );
  onActivated(ask);
  return ask;
}

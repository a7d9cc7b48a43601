import { ref } from 'vue';

/**
 * One piece of work at a time. What the user asks for while the page only looks again comes right after that look; what
 * comes while other such work runs is ignored.
 */
export function createTurns() {
  /** What the user waits for, or ''. */
  const working = ref('');
  let looking: Promise<unknown> | undefined;

  return {
    working,

    async run(name: string, task: () => Promise<unknown>): Promise<void> {
      if (working.value) return;
      working.value = name;
      try {
        if (looking) await looking;
        await task();
      } finally {
        working.value = '';
      }
    },

    /** Reads again what is shown, and disables nothing. The task tells its failures itself. */
    async look(task: () => Promise<unknown>): Promise<void> {
      if (working.value || looking) return;
      looking = task();
      try {
        await looking;
      } finally {
        looking = undefined;
      }
    },
  };
}

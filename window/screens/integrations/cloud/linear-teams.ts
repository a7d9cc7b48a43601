import { computed, reactive } from 'vue';
import type { LinearTeam } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import { errorText } from '../../../foundation/errors.js';
import type { CloudPanel } from './cloud-panel.js';
import { mergeRows, usePages } from './pages.js';
import type { ReceivingScopes } from './receiving-scopes.js';

/** The teams of a Linear connection. A team is followed while a scope for it exists. */
export function useLinearTeams(panel: CloudPanel, receiving: ReceivingScopes) {
  const { ask, current, shownScopes, working } = panel;
  const errors = reactive(new Map<string, string>());
  const read = usePages<LinearTeam>(async (cursor) => {
    const { teams = [], next } = await ask('teams', cursor ? { cursor } : {});
    return { rows: teams, next };
  }, current);
  void read.read();

  const teamScopes = computed(() => shownScopes.value.filter(({ team_id }) => team_id));

  const rows = computed(() => {
    const followed = teamScopes.value.map(({ team_id, name }): LinearTeam => ({ id: team_id!, name }));
    const missing = followed.filter(({ id }) => !read.rows.value.some((team) => team.id === id));
    return mergeRows(read.rows.value, missing).map(({ id, name, key }) => {
      const scope = teamScopes.value.find(({ team_id }) => team_id === id);
      return {
        id,
        label: [name, key].filter(Boolean).join(' · '),
        ticked: scope?.state === 'live',
        changes: ['creating', 'removing'].includes(scope?.state ?? '') || working.value === `team:${id}`,
        state: scope?.state ?? '',
        error: errors.get(id) ?? '',
      };
    });
  });

  function toggle(id: string, ticked: boolean) {
    const scope = teamScopes.value.find(({ team_id }) => team_id === id);
    errors.delete(id);
    if (!ticked) return void (scope && receiving.remove(scope));
    void receiving.configure(
      `team:${id}`,
      () => ask('add', { team_id: id }),
      (error) => errors.set(id, errorText(error, 'linear_subscription')),
    );
  }

  return { ...read, rows, toggle };
}

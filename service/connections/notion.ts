/*
 * Plays Notion's side of a browser authorization with two fixed workspaces. The answers collect in
 * `chosen`: `ask` first wants a workspace, then its pages, and has no more questions once `asked`
 * is present. `connectNotion` then stores the result, and also works without any answers.
 */
import { check, type Routes } from '../http.js';
import type { Account } from '../store.js';
import type { BrowserFlow, BrowserSteps, Choices } from './browser-steps.js';
import { question } from './choices.js';
import { connect, disconnect } from './connected.js';

const workspaces = [
  { id: 'w-relay', name: 'Relay Labs', pages: ['AI work', 'Roadmap', 'Meeting notes'] },
  { id: 'w-garden', name: 'Garden Club', pages: ['Planting plan'] },
];
/**
 * Gives undefined for a missing or unknown id. `ask` then puts the workspace question, while
 * `connectNotion` falls back to the first workspace.
 */
const workspaceOf = (chosen: Choices) => workspaces.find(({ id }) => id === chosen.get('workspace'));

export function connectNotion(account: Account, chosen: Choices = new URLSearchParams()) {
  const { id, name, pages } = workspaceOf(chosen) ?? workspaces[0]!;
  // `asked` tells "no page ticked" from "never asked": with it and no `page` the list is empty,
  // without it Relay Labs shares just "AI work".
  const shared = chosen.has('asked') ? chosen.getAll('page') : pages.slice(0, 1);
  connect(account, 'notion', { display_name: name, workspace_id: id, webhook_ready: true, pages: shared });
}

const flow: BrowserFlow = {
  ...{ name: 'Notion', perDevice: true },
  ask({ connections }, chosen) {
    if (chosen.has('asked')) return undefined;
    const workspace = workspaceOf(chosen);
    if (!workspace) {
      const choices = workspaces.map(({ id, name }, index) => ({ value: id, label: name, checked: index === 0 }));
      return question('Which workspace?', 'workspace', choices);
    }
    const { workspace_id: known, pages = [] } = connections?.notion ?? {};
    // Pages shared earlier are ticked again only for the same workspace, since another one has
    // different page names.
    const before = known === workspace.id ? (pages as string[]) : workspace.pages.slice(0, 1);
    const choices = workspace.pages.map((name) => ({ value: name, label: name, checked: before.includes(name) }));
    return question('Which pages?', 'page', choices, true);
  },
  accept: connectNotion,
};

export const notionRoutes = (steps: BrowserSteps): Routes => ({
  'POST /api/v1/connections/notion/authorize': steps.start('notion', flow),

  'POST /api/v1/connections/notion/disconnect'({ account, data: { confirm, workspace_id: workspace } }) {
    check(confirm === true, 'confirmation_required');
    // Refuses when the account has meanwhile been connected to a different workspace than the
    // caller names.
    check(account.connections?.notion?.workspace_id === workspace, 'notion_connection_changed', 409);
    disconnect(account, 'notion');
    return {};
  },
});

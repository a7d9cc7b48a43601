import { defineAsyncComponent, type Component } from 'vue';
import type { PageName } from './foundation/state.js';
import { whenOpened } from './foundation/when-opened.js';
import ApplicationUpdate from './screens/ApplicationUpdate.vue';
import PluginUpdate from './screens/PluginUpdate.vue';

export interface Page {
  name: PageName;
  icon: string;
  title: string;
  /** Takes no inputs: a screen finds everything in the store. */
  screen: Component;
}

/** What the shell may call on the screen that it shows; each screen exposes what it has. */
export interface PageHandle {
  /** Its name in the navigation was pressed while it is shown. */
  toStart?(): unknown;
  /** Reads everything again. */
  refresh?(): unknown;
  /** Reads the hosted part again. */
  refreshCloud?(): unknown;
  /** The user came back to the window. */
  resume?(): unknown;
  /** Every few seconds, for what no hint announced. */
  fallback?(): unknown;
}

/** The first page, read while the application still starts. */
export const loadHome = () => import('./screens/HomeView.vue');

/** A new screen: write it in `screens/` and name it here, with `whenOpened`. Navigation and shell do the rest. */
export const primaryPages: readonly Page[] = [
  { name: 'home', icon: 'home', title: '首页', screen: defineAsyncComponent(loadHome) },
  {
    name: 'agents',
    icon: 'agent',
    title: 'Agent 平台',
    screen: whenOpened(() => import('./screens/agents/AgentsView.vue')),
  },
  {
    name: 'platforms',
    icon: 'plug',
    title: '接入',
    screen: whenOpened(() => import('./screens/integrations/ConnectionsView.vue')),
  },
  {
    name: 'notifications',
    icon: 'bell',
    title: '消息提醒',
    screen: whenOpened(() => import('./screens/reminders/NotificationsView.vue')),
  },
];

export const dataPages: readonly Page[] = [
  {
    name: 'records',
    icon: 'records',
    title: '事件记录',
    screen: whenOpened(() => import('./screens/records/RecordsView.vue')),
  },
  {
    name: 'relationships',
    icon: 'link',
    title: '关联关系',
    screen: whenOpened(() => import('./screens/relationships/RelationshipsView.vue')),
  },
  {
    name: 'collaborations',
    icon: 'community',
    title: '协作',
    screen: whenOpened(() => import('./screens/collaborations/CollaborationsView.vue')),
  },
];

export const pageByName: ReadonlyMap<PageName, Page> = new Map(
  [...primaryPages, ...dataPages].map((page) => [page.name, page]),
);

/** What opens over the pages. */
export const overlays: { settings: Component; applicationUpdate: Component; pluginUpdate: Component } = {
  settings: whenOpened(() => import('./screens/settings/SettingsView.vue')),
  applicationUpdate: ApplicationUpdate,
  pluginUpdate: PluginUpdate,
};

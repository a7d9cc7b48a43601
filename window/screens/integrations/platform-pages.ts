import type { Component } from 'vue';
import type { Capabilities } from '../../../app/lib/contracts/account.js';
import { platformCatalog } from '../../foundation/catalogues.js';
import { fillTranslated, localize } from '../../foundation/translation.js';
import BrowserExtensionSetup from './BrowserExtensionSetup.vue';
import CloudSourceSetup from './cloud/CloudSourceSetup.vue';
import DeviceSources from './DeviceSources.vue';
import FeishuFamilySetup from './feishu/FeishuFamilySetup.vue';
import CodeHostSetup from './code-hosts/CodeHostSetup.vue';
import GitHubSetup from './github/GitHubSetup.vue';
import GitLabSetup from './gitlab/GitLabSetup.vue';
import NotionSetup from './NotionSetup.vue';
import { offersGmail, offersGoogle, offersWorkspaceSource } from './catalogue.js';

/** What a panel may want to be told by the page around it. */
export interface PanelFacts {
  capabilities: Partial<Capabilities>;
  /** The platform's card says that something is connected. */
  connected: boolean;
  /** The button for the receiving scope stands beside the heading. */
  scopeOffered: boolean;
  /** Two-way, for a panel that holds the dialog of the receiving scope. */
  scope: { settingsOpen: boolean; 'onUpdate:settingsOpen': (open: boolean) => void };
}

export interface PlatformPage {
  /** One line below the name, in the display language. */
  description?(capabilities: Partial<Capabilities>): string;
  panel: Component;
  /** What the panel takes. */
  inputs?(facts: PanelFacts): Record<string, unknown>;
  /** Its panel says itself how fresh its connection is. */
  tellsFreshness?: boolean;
  /** Works without the connections that the service knows. */
  standsAlone?: boolean;
}

/** These show their receiving scope in the panel itself. */
const inlineScopes = new Set(['frameio', 'gmail', 'linear', 'bitbucket']);
export const hasInlineScope = (id: string) => inlineScopes.has(id);

const comments = (id: string) => () =>
  fillTranslated('接收{p0}文档、电子表格和多维表格等成果的评论交办。', [localize(platformCatalog.get(id)!.name)]);

function cloudSource(id: string, offered: (capabilities: Partial<Capabilities>) => boolean): PlatformPage {
  return {
    panel: CloudSourceSetup,
    inputs: ({ capabilities, connected, scope }) => ({
      provider: id,
      available: offered(capabilities),
      connected,
      ...(id !== 'google' && { ...scope, inlineReceivingScope: hasInlineScope(id) }),
    }),
  };
}
const workspaceSource = (id: string) => cloudSource(id, (capabilities) => offersWorkspaceSource(capabilities, id));

/** The page of each platform. A new panel is named here. */
export const platformPages: Readonly<Record<string, PlatformPage>> = {
  browser: {
    panel: BrowserExtensionSetup,
    standsAlone: true,
    description: ({ browserMarkVersion }) =>
      localize(
        browserMarkVersion === 1
          ? '在授权的网站上与本地 Agent 协作，也可保存网页内容。'
          : '在授权的网站上与本地 Agent 协作',
      ),
  },
  'system-notifications': {
    panel: DeviceSources,
    standsAlone: true,
    description: () => localize('仅支持 Apple 设备。通知来源和时间保存在此 Mac。'),
  },
  github: {
    panel: GitHubSetup,
    description: ({ githubSignalUpdates }) =>
      localize(
        githubSignalUpdates
          ? '接收已授权仓库的 PR 评论和评审，可订阅新 Issue 与 Release。'
          : '接收已授权仓库的 PR 评论、评审和状态更新。',
      ),
    inputs: ({ scopeOffered, scope }) => ({ signalSettingsAvailable: scopeOffered, ...scope }),
  },
  feishu: { panel: FeishuFamilySetup, inputs: () => ({ provider: 'feishu' }), description: comments('feishu') },
  lark: { panel: FeishuFamilySetup, inputs: () => ({ provider: 'lark' }), description: comments('lark') },
  notion: { panel: NotionSetup, description: () => localize('接收已授权 Notion 页面上的评论。') },
  gitee: { panel: CodeHostSetup, tellsFreshness: true, inputs: () => ({ provider: 'gitee' }) },
  gitlab: {
    panel: GitLabSetup,
    tellsFreshness: true,
    description: () => localize('接收公共 GitLab 与自托管实例中的 MR 和评论。'),
  },
  google: cloudSource('google', offersGoogle),
  gmail: cloudSource('gmail', offersGmail),
  linear: workspaceSource('linear'),
  clickup: workspaceSource('clickup'),
  bitbucket: workspaceSource('bitbucket'),
  frameio: workspaceSource('frameio'),
  websub: workspaceSource('websub'),
};

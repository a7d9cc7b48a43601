import type { ConnectionKind } from '../../contracts/runtimes/connections.js';
import type { Runtime } from '../../data-contracts/records.js';
import { pluginPackage, type PluginPackage } from './plugin-packages.js';

export type NativeRuntime = Exclude<Runtime, 'openclaw'>;

/** What holds for an agent on every computer. How it is found, set up and reached stands in its folder. */
export interface AgentFacts {
  name: string;
  /** In a terminal. */
  command: string;
  kinds: readonly ConnectionKind[];

  /** Ours. Without one of its own, it comes and goes with the application. */
  plugin?: PluginPackage;
  /** The first of its releases that can answer a connection check. */
  checksSince?: string;
  /** All accounts of this desktop use the same one, and its installer sees whether there is anything to do. */
  sharesPlugin?: true;
  /** `connection.json` in its folder names the installation that it speaks for. */
  pluginNamesOwner?: true;
  /** It is set up for one version of the agent. */
  pluginPerVersion?: true;
  /** Hooks of ours report its conversations, and that it waits for its user. */
  hasHooks?: true;

  /** Its installation is the user's, whatever the home. */
  onePerUser?: true;
  /** Each kind of connection is an installation with a profile of that name. */
  profilePerKind?: true;
  /** A connection of this kind works only if the agent answers a message of ours. */
  provenByMessage?: ConnectionKind;
  /** A conversation goes on in new sessions. Its plugin has checked that they descend from the first. */
  changesSession?: true;
  /** Its commands fail with texts that say nothing to the user. */
  failsObscurely?: true;
}

const withHooks = pluginPackage('local-runtime-origin', ['binding', 'cli', 'codex-observer', 'package.json'], '0.1.2');

export const agents: Readonly<Record<NativeRuntime, AgentFacts>> = {
  'claude-code': {
    name: 'Claude Code',
    command: 'claude',
    kinds: ['cli', 'desktop'],
    plugin: withHooks,
    hasHooks: true,
    onePerUser: true,
  },
  codex: {
    name: 'Codex',
    command: 'codex',
    kinds: ['cli', 'desktop'],
    plugin: withHooks,
    checksSince: '0.1.10',
    sharesPlugin: true,
    hasHooks: true,
    provenByMessage: 'desktop',
    failsObscurely: true,
  },
  hermes: {
    name: 'Hermes',
    command: 'hermes',
    kinds: ['cli', 'gateway'],
    plugin: pluginPackage('hermes-origin', ['plugin.yaml', 'identity.py', '__init__.py', 'package.json'], '0.1.1'),
    checksSince: '0.1.8',
    sharesPlugin: true,
    pluginNamesOwner: true,
    changesSession: true,
  },
  'deepseek-harness': {
    name: 'DeepSeek Harness',
    command: 'dsh',
    kinds: ['web', 'desktop'],
    profilePerKind: true,
  },
  opencode: {
    name: 'OpenCode',
    command: 'opencode',
    kinds: ['desktop'],
    pluginPerVersion: true,
  },
};

export const isNativeRuntime = (runtime: unknown): runtime is NativeRuntime =>
  typeof runtime === 'string' && Object.hasOwn(agents, runtime);

/** Undefined for what is no native runtime. */
export const agentFacts = (runtime: unknown): AgentFacts | undefined =>
  isNativeRuntime(runtime) ? agents[runtime] : undefined;

/*
 * Keeps in memory, per scope, what the plugin last reported, and logs each accepted event. A
 * report goes through `record`, which checks scope and event name, reduces the free input to
 * well-formed details, files them under `runtime`, `hook` or an action, and hands back a copy.
 * Reading with `snapshot` needs no earlier report and leaves the map of scopes as it was.
 */
import { Failure } from '../../contracts/failure.js';
import type {
  PluginAction,
  PluginDiagnosticsSnapshot,
  PluginEvent,
  PluginEventDetails,
} from '../../contracts/openclaw/plugin-diagnostics.js';
import { pluginError } from '../../domain/openclaw/plugin-errors.js';

interface Dependencies {
  /** Appends a line to the activity log. */
  write(module: string, message: string, details: Record<string, unknown>): unknown;
  /** ISO text. */
  now?: () => string;
}

/** Free input: each detail counts only when it has the form it should have. */
export interface PluginEventInput {
  revision?: unknown;
  textBytes?: unknown;
  durationMS?: unknown;
  providers?: unknown;
  action?: unknown;
  error?: unknown;
  verified?: unknown;
  diagnosticsVersion?: unknown;
}

/**
 * Also the list of accepted events: `isEvent` looks names up among these keys.
 */
const messages: Record<PluginEvent, string> = {
  loaded: '插件代码已加载',
  hook_requested: 'Hook 已请求协作规则',
  rules_provided: '协作规则已提供给 Hook',
  rules_empty: '当前没有可注入的协作规则',
  hook_failed: '协作规则读取或回报失败',
  hook_observed: 'Hook 已回报，旧插件未提供规则校验',
  tool_started: '来源关联工具开始执行',
  tool_succeeded: '来源关联工具执行成功',
  tool_failed: '来源关联工具执行失败',
  tool_rejected: '来源关联工具无法取得当前对话身份',
};

const keptScopes = 8;
const keptProviders = ['github', 'feishu', 'lark', 'notion'];
const actions: readonly unknown[] = ['prepare', 'confirm', 'bind', 'disable'] satisfies PluginAction[];

/** Tells the user whether the OpenClaw plugin works. A scope is one installation of one account. */
export function createPluginDiagnostics({ write, now = () => new Date().toISOString() }: Dependencies) {
  const scopes = new Map<string, PluginDiagnosticsSnapshot>();

  // A known scope keeps its place in the map, so the scope added first goes first, however
  // recently it reported: with eight kept, a ninth pushes out the first.
  function stateOf(scope: string): PluginDiagnosticsSnapshot {
    const known = scopes.get(scope);
    if (known) return known;
    if (scopes.size === keptScopes) scopes.delete(scopes.keys().next().value!);
    const state = emptyState();
    scopes.set(scope, state);
    return state;
  }

  function record(scope: string, event: string, input: PluginEventInput = {}): PluginDiagnosticsSnapshot {
    // Checked before `stateOf`, so that a refused report can't push out a kept scope.
    if (!scope || !isEvent(event)) throw new Failure('invalid_plugin_diagnostic');
    const state = stateOf(scope);
    const details = detailsOf(event, now(), input);
    if (event === 'hook_requested') state.hookRequests++;
    // An event fills at most one slot. Tool events match neither test and go to the slot of their
    // action; without a valid action they are only logged.
    if (event === 'loaded') {
      state.runtime = { ...details, diagnosticsVersion: input.diagnosticsVersion === 1 ? 1 : 0 };
    } else if (/^(hook|rules)_/.test(event)) state.hook = details;
    else if (details.action) state[details.action] = details;
    // The async wrapper turns even a synchronous throw of `write` into a rejection, which is
    // swallowed: a failing log never fails the report.
    void (async () => write('plugin', messages[event], { ...details }))().catch(() => {});
    return structuredClone(state);
  }

  return {
    record,
    snapshot: (scope: string): PluginDiagnosticsSnapshot => structuredClone(scopes.get(scope) ?? emptyState()),
  };
}

export type PluginDiagnostics = ReturnType<typeof createPluginDiagnostics>;

/**
 * A function, since `record` changes the object in place and scopes must not share one.
 */
const emptyState = (): PluginDiagnosticsSnapshot => ({
  hookRequests: 0,
  runtime: null,
  hook: null,
  prepare: null,
  confirm: null,
});

const isEvent = (event: string): event is PluginEvent => Object.hasOwn(messages, event);

/**
 * Spreading `false` adds nothing, so a malformed detail is left out, not corrected: a `durationMS`
 * of 60,001 vanishes instead of becoming 60,000. Providers `['github', 'github', 'x']` become
 * `['github']`.
 */
function detailsOf(event: PluginEvent, at: string, input: PluginEventInput): PluginEventDetails {
  const { revision, textBytes, durationMS, providers, action, error, verified } = input;
  return {
    event,
    at,
    ...(isWithin(revision, 1) && { rule_revision: revision }),
    ...(isWithin(textBytes, 0, 16_384) && { text_bytes: textBytes }),
    ...(isWithin(durationMS, 0, 60_000) && { duration_ms: durationMS }),
    ...(Array.isArray(providers) && {
      providers: [...new Set<string>(providers)].filter((name) => keptProviders.includes(name)),
    }),
    ...(actions.includes(action) && { action: action as PluginAction }),
    ...(Boolean(error) && { error: pluginError(error) }),
    ...(typeof verified === 'boolean' && { verified }),
  };
}

/**
 * `isSafeInteger` doesn't convert, so `'5'`, 1.5 and NaN all fail.
 */
const isWithin = (value: unknown, least: number, most = Infinity): value is number =>
  Number.isSafeInteger(value) && Number(value) >= least && Number(value) <= most;

import { Failure } from '../../contracts/failure.js';
import { scriptModeVariable } from '../../contracts/runtimes/runtime-driver.js';
import { isRecord } from '../json.js';

/** A settings file of somebody else. Every member may be anything. */
export type NativeSettings = Record<string, unknown>;

const hookEvents = [
  'SessionStart',
  'UserPromptSubmit',
  'Stop',
  'SessionEnd',
  'PermissionRequest',
  'PreToolUse',
] as const;

const ownTools = '^mcp__tavirn__tavirn_(origin|reply)$';

export const invalidSettings = () => new Failure('runtime_native_configuration_invalid');

/** The object under a name, an empty one if there is none. */
export function sectionOf(settings: NativeSettings, name: string): Record<string, unknown> {
  const section = Object.hasOwn(settings, name) ? settings[name] : {};
  if (!isRecord(section)) throw invalidSettings();
  return section;
}

/** As `/bin/sh` takes it, whatever it holds. */
export const quoted = (word: string): string => `'${word.replaceAll("'", `'\\''`)}'`;

export const commandLine = (words: readonly string[]): string =>
  `env ${scriptModeVariable}=1 ${words.map(quoted).join(' ')}`;

type Owns = (value: Record<string, unknown>) => boolean;

/** Settings with one group of ours at the end of each event, in place of those that we own. */
export function withHooks(
  settings: NativeSettings,
  command: string,
  owns: Owns,
  timeouts: Record<string, number> = {},
) {
  const hooks = { ...sectionOf(settings, 'hooks') };
  for (const event of hookEvents) {
    const groups = Object.hasOwn(hooks, event) ? hooks[event] : [];
    if (!Array.isArray(groups)) throw invalidSettings();
    const hook = { type: 'command', command, timeout: timeouts[event] ?? 5 };
    const own = { ...(event === 'PreToolUse' && { matcher: ownTools }), hooks: [hook] };
    hooks[event] = [
      ...groups.flatMap((group) => withoutOwn(group, (hook) => owns(hook) || hook.command === command)),
      own,
    ];
  }
  return { ...settings, hooks };
}

function withoutOwn(group: unknown, isOwn: Owns): object[] {
  if (!isRecord(group)) throw invalidSettings();
  const hooks = group.hooks ?? [];
  if (!Array.isArray(hooks) || !hooks.every(isRecord)) throw invalidSettings();
  const others = hooks.filter((hook) => !isOwn(hook));
  return others.length ? [{ ...group, hooks: others }] : [];
}

/** Whether each event has the command. */
export function hasHooks(settings: NativeSettings, command: string, events: readonly string[] = hookEvents): boolean {
  const hooks = sectionOf(settings, 'hooks');
  return events.every((event) => {
    const groups = hooks[event];
    return (
      Array.isArray(groups) &&
      groups.some((group: any) => group?.hooks?.some?.((hook: any) => hook?.command === command))
    );
  });
}

/*
 * Gives the words and icon names under which connections are shown, built from kind, profile and
 * the user's own name, and words their errors.
 */
import type { ConnectionKind, ConnectionRow } from '../../../../app/lib/contracts/runtimes/connections.js';
import { agentFacts } from '../../../../app/lib/domain/runtimes/agents.js';
import { errorCode, errorText } from '../../../foundation/errors.js';
import { localize } from '../../../foundation/translation.js';

const kinds: Record<ConnectionKind, string> = {
  cli: '命令行',
  desktop: '桌面客户端',
  gateway: '本机 Gateway',
  web: '本机 Web 工作台',
};

/**
 * As a Record over ConnectionKind, it makes a new kind without an icon a type error.
 */
export const kindIcons: Record<ConnectionKind, string> = {
  cli: 'terminal',
  desktop: 'monitor',
  gateway: 'laptop',
  web: 'laptop',
};

/** The user's own name for a connection, or what it is. */
export function connectionName(
  { name, kind, profile }: Pick<ConnectionRow, 'kind' | 'profile'> & { name?: string },
  runtime: string,
): string {
  if (name) return name;
  // A profile is shown only if it adds something. Kind cli with profile "work" gives the localized
  // kind followed by " · work"; with "default" it gives the kind alone.
  const isUsual = !profile || profile === 'default' || (agentFacts(runtime)?.profilePerKind && profile === kind);
  return isUsual ? localize(kinds[kind]) : `${localize(kinds[kind])} · ${profile}`;
}

/** Here it is one connection that is paused, not the agent. */
export const connectionError = (error: unknown): string =>
  errorCode(error) === 'agent_access_paused' ? '此连接已暂停。' : errorText(error);

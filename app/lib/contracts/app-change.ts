export const changeTypes = Object.freeze([
  'collaboration.changed',
  'collaboration.feedback.changed',
  'events.changed',
  'usage.changed',
  'preferences.changed',
  'rules.changed',
  'updates.changed',
  'agents.changed',
  'receiver.changed',
  'authorization.changed',
  'relationships.changed',
  'connections.changed',
  'operation.changed',
] as const);

export type ChangeType = (typeof changeTypes)[number];

/** A hint that something shown or cached may have changed. It says what to read again, never the new state. */
export interface AppChange {
  readonly version: 1;
  readonly type: ChangeType;
  /** The account, login revision and epoch it was published for. */
  readonly scope: string;
  /** One run of the main process. */
  readonly streamId: string;
  readonly sequence: number;
  /** The one entity that changed; absent when the whole kind is to be read again. */
  readonly entityId?: string;
}

export type PublishChange = (type: ChangeType, entityId?: string) => void;

export const isEntityId = (value: unknown): value is string => typeof value === 'string' && value.length <= 300;

export function validAppChange(value: unknown): value is AppChange {
  if (!value || typeof value !== 'object') return false;
  const change = value as Record<string, unknown>;
  return (
    change.version === 1 &&
    (changeTypes as readonly unknown[]).includes(change.type) &&
    typeof change.scope === 'string' &&
    change.scope.length <= 1000 &&
    typeof change.streamId === 'string' &&
    change.streamId.length <= 100 &&
    Number.isSafeInteger(change.sequence) &&
    (change.sequence as number) >= 1 &&
    (change.entityId === undefined || isEntityId(change.entityId))
  );
}

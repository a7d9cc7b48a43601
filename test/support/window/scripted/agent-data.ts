import type { ConnectionRow } from '../../../../app/lib/contracts/runtimes/connections.js';

export const integration = { installed: true, enabled: true, version: 2, verified: true };

const at = '2026-03-05T10:40:00.000Z';

export const pluginDiagnostics = {
  hookRequests: 4,
  updateAvailable: false,
  runtime: { event: 'loaded', at, diagnosticsVersion: 1 },
  hook: { event: 'rules_provided', at, rule_revision: 4, providers: ['github', 'notion'], text_bytes: 1804 },
  bind: { event: 'tool_failed', at, error: 'github_repository_access_denied' },
  prepare: null,
  confirm: null,
};

const connection = (kind: ConnectionRow['kind'], more: Partial<ConnectionRow> = {}): ConnectionRow => ({
  ...{ connectionId: `codex-1:${kind}`, runtime: 'codex', kind, name: '', enabled: true, ready: true, error: '' },
  ...more,
});

const candidates = [
  { id: 'desktop', kind: 'desktop', version: '26.303.1' },
  { id: 'review', kind: 'cli', version: '0.98.0', profile: 'review' },
  { id: 'cli', kind: 'cli', version: '0.98.0', installed: true },
];

/** The connections of the scripted computer. What is added or changed stays so. */
export function scriptedAgents() {
  const rows = new Map<string, ConnectionRow[]>([
    [
      'codex',
      [
        connection('cli'),
        connection('desktop', { name: 'Checkout work', ready: false, error: 'codex_daemon_timeout' }),
      ],
    ],
    ['openclaw', [connection('gateway', { connectionId: 'openclaw:gateway', runtime: 'openclaw' })]],
  ]);
  let polls = 0;

  return ({ runtime, action, ...input }: Record<string, any>): unknown => {
    const list = rows.get(runtime) ?? [];
    const change = (patch: Partial<ConnectionRow>) =>
      rows.set(
        runtime,
        list.map((row) => (row.connectionId === input.connectionId ? { ...row, ...patch } : row)),
      );
    switch (action) {
      case 'list':
        return list;
      case 'scan':
        return runtime === 'codex' ? candidates : [];
      case 'add': {
        const { id, kind, installed = false } = candidates.find((one) => one.id === input.candidateId)!;
        const connectionId = installed ? `codex-1:${kind}` : `codex-2:${id}`;
        const added = { connectionId, name: '', ready: false };
        if (!installed) rows.set(runtime, [...list, connection(kind as ConnectionRow['kind'], added)]);
        return { connectionId, existing: installed };
      }
      case 'rename':
        return change({ name: input.name.trim() });
      case 'toggle-connection':
        return change({ enabled: input.enabled, ready: input.enabled });
      case 'remove-connection':
        return rows.set(
          runtime,
          list.filter(({ connectionId }) => connectionId !== input.connectionId),
        );
      case 'start-connection-check':
        polls = 0;
        return { testId: '5e'.repeat(12), expiresAt: Date.now() + 600_000, status: 'pending' };
      case 'connection-check-status':
        polls += 1;
        if (polls < 3) return { status: 'pending', queued: false };
        change({ ready: true, error: '' });
        return { status: 'ok' };
      default:
        return {};
    }
  };
}

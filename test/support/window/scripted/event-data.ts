/**
 * Serves a fixed event history to the scripted service: six hand-written events in different
 * delivery states, then 49 generated ones, cut into pages or looked up by id. Two small builders
 * make the targets that events carry, and both readers work on the one `events` list, which
 * nothing here changes. Times are in seconds and count back from one fixed moment, so order and
 * distances stay the same on each run.
 */
const now = Math.floor(Date.UTC(2026, 2, 5, 10, 42) / 1000);

/**
 * `more` is spread last, so it can add fields or override a default. The id comes from the status,
 * so two deliveries of one event need different statuses to have different ids.
 */
const delivered = (status: string, agent = 'codex', more: object = {}) => ({
  id: `task-${status}`,
  target_kind: 'agent',
  target_type: 'openclaw',
  status,
  target: { agent_id: agent, session_id: 'session-1' },
  updated_at: now - 60,
  ...more,
});

const reminded = (status: string, more: object = {}) => ({
  id: `reminder-${status}`,
  target_type: 'feishu',
  status,
  destination_name: 'Robin Vale',
  notification_event: 'a'.repeat(64),
  notification_destination: 'b'.repeat(64),
  updated_at: now - 50,
  ...more,
});

const comment = 'The total is rounded before the discount is taken off.\nRound once, at the end?';

/**
 * The `map` at the end supplies `created_at` only where an event has none, because the event is
 * spread after it. Only the last entry needs it: index 5 gives now - 70005, which keeps it between
 * the release at now - 66000 and the older events from now - 80000 on.
 */
const newest = [
  {
    id: 'e1',
    provider: 'github',
    title: 'PR 新行评论',
    generated_title: true,
    repo: 'relay/webhooks',
    pr_number: 482,
    actor: 'mkato',
    text: comment,
    source_url: 'https://github.com/relay/webhooks/pull/482#discussion_r1',
    event_items: [{ title: 'PR 新行评论', generated_title: true, path: 'src/cart/totals.ts', line: 48, text: comment }],
    created_at: now,
    targets: [delivered('done'), reminded('sent')],
  },
  {
    id: 'e2',
    provider: 'feishu',
    title: '新讨论回复',
    generated_title: true,
    actor: 'Lin',
    text: 'Can we keep the old price until Friday?',
    created_at: now - 1500,
    targets: [delivered('pending', 'codex', { wait_reason: 'runtime_busy' })],
  },
  {
    id: 'e3',
    provider: 'notion',
    title: '新评论',
    generated_title: true,
    actor: 'Ana',
    created_at: now - 4300,
    targets: [
      reminded('failed', { last_error: 'feishu_api_230002' }),
      delivered('uncertain', 'claude-code', { execution_started_at: now - 4200 }),
    ],
  },
  {
    id: 'e4',
    provider: 'github',
    title: 'PR 评审',
    generated_title: true,
    repo: 'relay/console',
    pr_number: 97,
    actor: 'jo',
    text: 'Two questions below.',
    created_at: now - 6700,
    targets: [delivered('failed', 'codex', { last_error: 'codex_resume_failed', batch_id: 'c'.repeat(64) })],
  },
  {
    id: 'e5',
    provider: 'github',
    event_kind: 'release',
    title: 'v2.4.0',
    repo: 'relay/console',
    release_tag: 'v2.4.0',
    handling: 'record',
    created_at: now - 66_000,
    targets: [],
  },
  { id: `signal:${'d'.repeat(32)}`, provider: 'gmail', event_kind: 'gmail.message_received', saved_signal: true },
].map((event, index) => ({ created_at: now - 70_000 - index, ...event }));

const providers = ['google', 'gitlab', 'github', 'lark', 'linear', 'bitbucket'];
/**
 * Indexes 0, 9, 18 and so on are skipped, the others done; odd indexes went to codex, even ones to
 * claude-code.
 */
const older = Array.from({ length: 49 }, (_, index) => ({
  id: `old-${index}`,
  provider: providers[index % providers.length]!,
  title: '新评论',
  generated_title: true,
  actor: ['Robin', 'jo', 'mkato'][index % 3],
  text: `Comment ${index}`,
  created_at: now - 80_000 - index * 5400,
  targets: [delivered(index % 9 ? 'done' : 'skipped', index % 2 ? 'codex' : 'claude-code')],
}));

/** Events as the main process would list them, newest first. */
export const events: Record<string, any>[] = [...newest, ...older];

/**
 * The cursor is an offset written as text. Unfiltered, the 55 events give pages of 20, 20 and 15
 * with `next` "20", "40" and null.
 */
export function eventPage(query: URLSearchParams) {
  const { platform, status, q = '', cursor = '0', limit = '20' } = Object.fromEntries(query);
  // An event without targets drops out as soon as a status is asked for. The search runs over the
  // whole event as JSON, so it also matches ids and field names.
  const found = events.filter(
    (event) =>
      (!platform || event.provider === platform) &&
      (!status || event.targets?.some((target: { status: string }) => target.status === status)) &&
      JSON.stringify(event).toLowerCase().includes(q.toLowerCase()),
  );
  const end = Number(cursor) + Number(limit);
  return {
    items: found.slice(Number(cursor), end),
    total: found.length,
    local: true,
    next: end < found.length ? String(end) : null,
  };
}

/**
 * Gives undefined for an unknown id, which the caller has to turn into an error.
 */
export function eventDetail(id: string) {
  const event = events.find((one) => one.id === id);
  return event && { event, targets: event.targets ?? [], text: event.text ?? '' };
}

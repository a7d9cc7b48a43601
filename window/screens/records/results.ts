import type { ShownEvent, ShownResult } from '../../../app/lib/contracts/artifacts/event-views.js';
import type { Course } from '../../components/Thread.vue';
import { deliveryStatusLabels, platformCatalog } from '../../foundation/catalogues.js';
import { targetStatusLabel } from '../../foundation/views/connections.js';
import { isReminder } from '../../foundation/views/reminder-labels.js';
import type { Tone } from '../../foundation/views/receiving.js';

export function resultTone(status: string | undefined): Tone {
  if (status === 'failed' || status === 'uncertain') return 'danger';
  return status === 'done' || status === 'sent' ? 'success' : 'neutral';
}

export function resultCourse(status: string | undefined): Course {
  const tone = resultTone(status);
  if (tone === 'danger') return 'broken';
  if (tone === 'success') return 'arrived';
  return status === 'pending' || status === 'running' ? 'underway' : 'idle';
}

/** Where an event went: an agent's conversation first, then reminders. */
function resultsOf(event: ShownEvent): ShownResult[] {
  const targets = event.roundId ? [feedbackTarget(event)] : [...(event.targets ?? [])];
  const deliveries = targets.filter((target) => !isReminder(target));
  if (!deliveries.length && event.handling === 'record')
    deliveries.push({ target_type: 'openclaw', status: 'skipped' });
  return [...deliveries, ...targets.filter(isReminder)];
}

const feedbackTarget = ({ outcome }: ShownEvent) => ({
  target_type: 'openclaw',
  status: outcome === 'sent' ? 'done' : outcome || 'pending',
});

export interface Badge {
  label: string;
  status?: string;
}

const severity: readonly Course[] = ['broken', 'underway', 'arrived', 'idle'];

/** What became of an event, the worst first. Results that read alike are one. */
export function recordBadges(event: ShownEvent): Badge[] {
  if (event.roundId && event.withdrawn) return [{ label: '已撤回', status: 'cancelled' }];
  if (event.saved_signal && !event.targets?.length) return [{ label: '已留档' }];
  const badges = new Map<string, Badge>();
  for (const target of resultsOf(event)) {
    const label = targetStatusLabel(target);
    badges.set(label, { label, status: target.status });
  }
  if (badges.size) {
    const rank = ({ status }: Badge) => severity.indexOf(resultCourse(status));
    return [...badges.values()].sort((a, b) => rank(a) - rank(b));
  }
  return [{ label: deliveryStatusLabels.get(event.binding_status ?? '') ?? event.binding_status ?? '尚无投递结果' }];
}

/** The agent that an event went to, where the event names one. */
export const agentName = (event: ShownEvent): string => resultsOf(event).map(agentOf).find(Boolean) ?? '';

/** Only OpenClaw's agents have names that a reader knows. */
export function agentOf({ target, runtime }: ShownResult): string {
  const agent: string = target?.agent_id ?? '';
  return platformCatalog.get(runtime || agent)?.name ?? agent;
}

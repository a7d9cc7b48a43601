import { eventPlatformName } from '../../../app/lib/domain/events/event-presentation.js';
import type { SelectOption } from '../../components/fields/SelectField.vue';
import { deliveryStatusLabels } from '../../foundation/catalogues.js';

const options = (all: string, values: readonly string[], labelOf: (value: string) => string): SelectOption[] => [
  { value: '', label: all },
  ...values.map((value) => ({ value, label: labelOf(value) })),
];

const platforms = [
  'browser',
  'github',
  'feishu',
  'lark',
  'notion',
  'gitee',
  'gitlab',
  'google',
  'linear',
  'clickup',
  'bitbucket',
  'frameio',
  'websub',
  'gmail',
  'mac-notifications',
  'iphone-notifications',
];

export const platformOptions = options('所有来源', platforms, eventPlatformName);

export const targetOptions: SelectOption[] = [
  { value: '', label: '所有去向' },
  { value: 'openclaw', label: 'Agent 对话' },
  { value: 'feishu', label: '飞书提醒' },
  { value: 'lark', label: 'Lark 提醒' },
];

export const statusOptions = options(
  '所有结果',
  ['pending', 'running', 'done', 'sent', 'skipped', 'failed', 'uncertain'],
  (status) => deliveryStatusLabels.get(status)!,
);

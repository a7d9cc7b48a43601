import type { AccountSummary, Membership } from '../../../app/lib/contracts/account.js';
import { dateFormat } from '../formats.js';

const sources = new Map([
  ['free', 'Free'],
  ['gift', '活动赠送'],
  ['lifetime', '一次性买断'],
]);
const cycles = new Map([
  ['monthly', '按月订阅'],
  ['yearly', '按年订阅'],
]);
const states = new Map([
  ['active', '生效中'],
  ['expired', '已到期'],
  ['pending', '待生效'],
  ['revoked', '已撤销'],
]);
const labels = new Map([
  ['free', 'Free'],
  ['pro', 'Pro'],
  ['partner', '共创伙伴'],
  ['enterprise', '企业定制'],
]);

/** What an account's plan is called, where it comes from and how long it lasts. All texts are source texts. */
export function membershipSummary(account: AccountSummary) {
  const membership: Membership = account.membership ?? {};
  const named = membership.plan || account.plan;
  const given = typeof named === 'string' ? named.toLowerCase() : '';
  const plan = given === 'start' ? 'free' : given;
  const isFree = plan === 'free';
  const acquisition = isFree ? 'free' : plan === 'pro' || plan === 'partner' ? membership.acquisition : '';
  const starts = formatDate(membership.startsAt);
  const expires = formatDate(membership.expiresAt);

  function validity(): string {
    if (expires) return starts ? `${starts} — ${expires}` : expires;
    if (acquisition === 'lifetime' && membership.expiresAt === null) return '长期有效';
    return isFree ? 'Free 方案' : '到期时间待读取';
  }

  return {
    plan,
    label: labels.get(plan) ?? planLabel(account.plan),
    sourceLabel:
      acquisition === 'subscription'
        ? (cycles.get(membership.billingCycle ?? '') ?? '付费订阅')
        : (sources.get(acquisition ?? '') ?? '获取方式待读取'),
    statusLabel: states.get(membership.status ?? '') ?? (isFree ? '基础方案' : '状态待读取'),
    expiryLabel: '有效期',
    validity: validity(),
  };
}

function planLabel(plan: unknown): string {
  if (typeof plan !== 'string' || !plan) return '套餐待读取';
  return ['free', 'start'].includes(plan.toLowerCase()) ? 'Free' : plan;
}

const day = dateFormat({ year: 'numeric', month: '2-digit', day: '2-digit' });

function formatDate(value: unknown): string {
  const date = new Date(typeof value === 'string' ? value : NaN);
  if (Number.isNaN(date.getTime())) return '';
  return day(date);
}

import { expect, test } from 'vitest';
import { membershipSummary } from './membership.js';

const expiresAt = '2027-01-15T12:00:00Z';

test.each([
  [{ plan: 'Start' }, ['free', 'Free', 'Free', '基础方案', 'Free 方案']],
  [
    { membership: { plan: 'pro', acquisition: 'subscription', billingCycle: 'yearly', status: 'active', expiresAt } },
    ['pro', 'Pro', '按年订阅', '生效中', '01/15/2027'],
  ],
  [
    { membership: { plan: 'partner', acquisition: 'lifetime', expiresAt: null } },
    ['partner', '共创伙伴', '一次性买断', '状态待读取', '长期有效'],
  ],
  [
    { membership: { plan: 'partner', acquisition: 'lifetime', expiresAt: 'soon' } },
    ['partner', '共创伙伴', '一次性买断', '状态待读取', '到期时间待读取'],
  ],
  [
    { plan: 'team', membership: { acquisition: 'gift' } },
    ['team', 'team', '获取方式待读取', '状态待读取', '到期时间待读取'],
  ],
  [{}, ['', '套餐待读取', '获取方式待读取', '状态待读取', '到期时间待读取']],
])('%j', (account, texts) => {
  const { plan, label, sourceLabel, statusLabel, validity } = membershipSummary(account);
  expect([plan, label, sourceLabel, statusLabel, validity]).toEqual(texts);
});

import type { WindowState } from '../state.js';

export interface ShownText {
  text: string;
  /** Written by the user or a platform, so it must not be translated. */
  isOutside?: boolean;
}

const outside = (text: string): ShownText => ({ text, isOutside: true });

export function accountName({ status, account }: WindowState): ShownText {
  if (!status.connected) return { text: '尚未登录' };
  if (status.mode !== 'official') return { text: '自部署服务' };
  const name = account?.user?.name || status.accountName;
  return name ? outside(name) : { text: '账号信息待读取' };
}

export function accountLine({ status, account, errors }: WindowState): ShownText {
  if (status.mode !== 'official') return { text: '自部署服务' };
  if (account?.user?.email) return outside(account.user.email);
  if (account?.user?.provider === 'github') return { text: 'GitHub 登录' };
  if (account?.user?.provider === 'google') return { text: 'Google 登录' };
  return { text: errors.account ? '身份信息待核验' : 'Tavirn 官方账号' };
}

/** The official account is neither read nor known to have failed. */
export const accountPending = ({ status, account, errors }: WindowState) =>
  status.mode === 'official' && !account && !errors.account;

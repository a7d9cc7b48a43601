import type { ProfileView } from '../../lib/contracts/profile.js';

/** Every secret of the account. Whatever text leaves the process is cleaned of them. */
export function secretsOf(profile: ProfileView | null): (string | undefined)[] {
  if (!profile) return [];
  const tokens = Object.values(profile.gitlab ?? {}).map(({ token }) => token);
  const codes = [profile.feishuRegistration?.deviceCode, profile.larkRegistration?.deviceCode];
  return [profile.key, profile.feishu?.secret, profile.lark?.secret, ...codes, ...tokens];
}

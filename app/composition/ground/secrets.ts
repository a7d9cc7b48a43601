import type { ProfileView } from '../../lib/contracts/profile.js';

/** Every secret of the account. Whatever text leaves the process is cleaned of them. */
export function secretsOf(profile: ProfileView | null): (string | undefined)[] {
  if (!profile) return [];
  const tokens = Object.values(profile.gitlab ?? {}).map(({ token }) => token);
  return [profile.key, profile.feishu?.secret, profile.lark?.secret, ...tokens];
}

import { isLoopback } from './loopback.js';

const officialURL = 'https://tavirn.example';
const supportEmail = 'support@tavirn.example';

/** The links of this build. */
export const product = Object.freeze({
  officialURL,
  logoURL: `${officialURL}/logo.png`,
  subscriptionURL: `${officialURL}/account/subscription`,
  billingURL: `${officialURL}/account/billing`,
  helpURL: `${officialURL}/#faq`,
  downloadURL: `${officialURL}/#download`,
  supportEmail,
  supportURL: `mailto:${supportEmail}`,
  feedbackURL: 'https://code.tavirn.example/tavirn/issues',
  discordURL: 'https://chat.tavirn.example/invite',
  /** How an iPhone shows its notifications on a Mac. */
  iphoneNotificationsURL: 'https://support.apple.com/120684',
  feishuCommunityURL: 'https://feishu.tavirn.example/join?link_token=community',
});

export function internalFeatures(packaged: boolean, environment: NodeJS.ProcessEnv): boolean {
  return !packaged && environment.TAVIRN_INTERNAL_CONFIGURATION === '1';
}

/** Whether the official service speaks the protocol that this build was made for. */
export function officialProtocolReady(capabilities: Record<string, unknown> = {}): boolean {
  return (
    capabilities.artifactBindingsVersion === 1 &&
    capabilities.handoffVersion === 2 &&
    capabilities.feedbackVersion === 1 &&
    capabilities.onboardingVersion === 1 &&
    capabilities.dispatchVersion === 1
  );
}

/** A development build may read its help from a site on this computer. */
export function resolveHelpURL(development = false, helpOrigin = ''): string {
  if (!development || !URL.canParse(helpOrigin)) return product.helpURL;
  const { protocol, hostname, username, password, pathname, search, hash, origin } = new URL(helpOrigin);
  const bare = !username && !password && pathname === '/' && !search && !hash;
  const local = /^https?:$/.test(protocol) && isLoopback(hostname);
  return bare && local ? `${origin}/docs/quickstart` : product.helpURL;
}

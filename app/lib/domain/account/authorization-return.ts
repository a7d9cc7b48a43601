import type { DisplayLocale } from '../../contracts/profile.js';

/** The link on a result page that leads back to the application. */
export const authorizationReturn = 'tavirn://authorization/return';

export const isAuthorizationReturn = (text: unknown) => text === authorizationReturn;

const starts = new RegExp(
  `^/api/v1/connections/(?:${[
    '(?:notion|gitlab|gitee)/authorize',
    'github/(?:authorize|install|connect)',
    'desktop/(?:gmail|linear|clickup|bitbucket|frameio|google)/authorize',
    'desktop/google/picker',
  ].join('|')})$`,
);

interface AuthorizationPresentation {
  locale: DisplayLocale;
  /** The result page may offer the return link. */
  openApp: boolean;
}

/** Adds to an authorization start how its pages in the browser are to look; leaves every other call as it is. */
export function authorizationRequestData(
  endpoint: string,
  data: unknown,
  presentation: AuthorizationPresentation,
): unknown {
  return data && typeof data === 'object' && starts.test(endpoint) ? { ...data, presentation } : data;
}

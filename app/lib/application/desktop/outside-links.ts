import type { Shell } from '../../../shell/shell.js';
import type { AccountService } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { DisplayLocale } from '../../contracts/profile.js';
import { localizedWebsiteURL } from '../../domain/locale.js';
import { product, resolveHelpURL } from '../../domain/product.js';

interface Dependencies {
  shell: Pick<Shell, 'openAddress'> & { app: Pick<Shell['app'], 'packaged'> };
  account: Pick<AccountService, 'profile'>;
  /** Whether the address lies under an enabled self-managed GitLab of the account. */
  underEnabledGitlab(address: string): boolean;
  /** The service of an unpackaged build, whose pages may lie on this computer. */
  developmentService: string;
  /** Where an unpackaged build reads its help from; may be empty. */
  developmentHelpOrigin: string;
  displayLocale(): DisplayLocale;
}

const connectionStart = /^\/api\/v1\/connections\/(github|notion|gitlab|gitee)\/begin$/;

/** Opens the links that may leave the application, in the user's browser. */
export function createOutsideLinks(deps: Dependencies) {
  const { shell, account } = deps;

  const isDevelopmentHelp = ({ href, host }: URL) =>
    !shell.app.packaged &&
    deps.developmentHelpOrigin !== '' &&
    href === resolveHelpURL(true, deps.developmentHelpOrigin) &&
    host !== new URL(product.officialURL).host;

  const isAllowed = (url: URL) => {
    if (url.username || url.password) return false;
    if (url.protocol === 'https:' || url.href === product.supportURL) return true;
    if (!shell.app.packaged && url.origin === deps.developmentService) return true;
    return (url.protocol === 'http:' && deps.underEnabledGitlab(url.href)) || isDevelopmentHelp(url);
  };

  return {
    async openURL(value: unknown): Promise<void> {
      const url = typeof value === 'string' && URL.canParse(value) ? new URL(value) : undefined;
      if (!url || !isAllowed(url)) throw new Failure('invalid_external_url');
      const locale = deps.displayLocale();
      if (url.origin === account.profile?.baseURL && connectionStart.test(url.pathname)) {
        url.searchParams.set('lang', locale);
      }
      await shell.openAddress(localizedWebsiteURL(url.href, locale));
    },
  };
}

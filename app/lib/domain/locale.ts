import type { Preferences } from '../contracts/preferences.js';
import type { DisplayLocale } from '../contracts/profile.js';
import { product } from './product.js';

export const languageOptions = Object.freeze([
  { value: 'en', label: 'English' },
  { value: 'zh-CN', label: '简体中文' },
] as const);

export const isDisplayLocale = (value: unknown): value is DisplayLocale => value === 'en' || value === 'zh-CN';

/** The device's own choice, else the account's language, else the system's. */
export function effectiveLocale(
  preferences: Partial<Pick<Preferences, 'locale'>>,
  accountLocale: unknown,
  languages: readonly string[],
): DisplayLocale {
  if (isDisplayLocale(preferences.locale)) return preferences.locale;
  return isDisplayLocale(accountLocale) ? accountLocale : detectLocale(languages);
}

/** The first of the system's languages that the application speaks. */
function detectLocale(languages: readonly string[]): DisplayLocale {
  const known = languages.find((language) => /^(zh|en)(-|$)/i.test(language));
  return known?.toLowerCase().startsWith('zh') ? 'zh-CN' : 'en';
}

/** The address of the same page of the official website in the given language. */
export function localizedWebsiteURL(address: string, locale: DisplayLocale): string {
  const url = new URL(address);
  if (url.origin !== product.officialURL) return address;
  const [, first] = url.pathname.split('/');
  if (['account', 'connect', 'login', 'checkout'].includes(first!)) {
    // These follow the account's language.
    url.searchParams.delete('lang');
  } else if (first === 'api' || first === 'auth') {
    url.searchParams.set('lang', locale);
  } else if (!url.pathname.startsWith('/downloads/')) {
    const path = url.pathname.replace(/^\/zh(?=\/|$)/, '') || '/';
    url.pathname = locale === 'en' ? path : `/zh${path === '/' ? '' : path}`;
  }
  return url.href;
}

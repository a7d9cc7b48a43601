/*
 * Checks how the display language is chosen and how website addresses are moved between languages.
 * Each row of the tables runs the real function, and website paths are appended to the product's
 * own origin because other origins are left alone.
 */
import { expect, test } from 'vitest';
import { effectiveLocale, localizedWebsiteURL } from './locale.js';
import { product } from './product.js';

// A stored 'account' is no display locale, so the account's language decides, then the system
// list: fr-FR is passed over and ZH-TW gives zh-CN. 'enm' and 'zho' only begin like known
// languages, so English remains.
test.each([
  [{ locale: 'zh-CN' }, 'en', ['en'], 'zh-CN'],
  [{ locale: 'account' }, 'zh-CN', ['en'], 'zh-CN'],
  [{ locale: 'account' }, undefined, ['fr-FR', 'ZH-TW', 'en'], 'zh-CN'],
  [{}, 'fr', ['en-GB', 'zh'], 'en'],
  [{}, null, ['de', 'enm', 'zho'], 'en'],
] as const)('%j with the account in %j on a system in %j shows %j', (preferences, account, languages, locale) => {
  expect(effectiveLocale(preferences, account, languages)).toBe(locale);
});

// Only a whole first segment counts: /zhuhai keeps its name and /accounts gets the prefix that
// /account does not.
test.each([
  ['/zh/pricing', '/pricing', '/zh/pricing'],
  ['/pricing?a=1#faq', '/pricing?a=1#faq', '/zh/pricing?a=1#faq'],
  ['/zh', '/', '/zh'],
  ['/zhuhai', '/zhuhai', '/zh/zhuhai'],
  ['/account?lang=en&a=1', '/account?a=1', '/account?a=1'],
  ['/accounts', '/accounts', '/zh/accounts'],
  ['/api/v1/begin?lang=fr', '/api/v1/begin?lang=en', '/api/v1/begin?lang=zh-CN'],
  ['/downloads/tavirn.dmg', '/downloads/tavirn.dmg', '/downloads/tavirn.dmg'],
])('%j of the website is %j in English and %j in Chinese', (path, english, chinese) => {
  expect(localizedWebsiteURL(product.officialURL + path, 'en')).toBe(product.officialURL + english);
  expect(localizedWebsiteURL(product.officialURL + path, 'zh-CN')).toBe(product.officialURL + chinese);
  expect(localizedWebsiteURL(`https://other.example${path}`, 'zh-CN')).toBe(`https://other.example${path}`);
});

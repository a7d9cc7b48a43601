/*
 * Tests which addresses verifiedPage accepts for a reviewed website, and what its failure tells
 * the agent. The cases share one website and vary the scope, whose missing or null fields fall
 * back to that website. An accepted address comes back as its normalized href; a refused one
 * throws verification_required.
 */
import { expect, test } from 'vitest';
import { verifiedPage, type VerificationScope } from './verified-page.js';

/**
 * The final slash is dropped before comparing, so /sale and /sale/shoes belong to this prefix,
 * while /sales doesn't.
 */
const website = { url: 'https://shop.test/sale', prefix: '/sale/' };
const whole = { verificationPrefix: '/' };
const site = { verificationSite: 'shop.test' };

test('an agent with another page is told which one belongs there', () => {
  const verify = (scope: VerificationScope) => () => verifiedPage('https://evil.test/', scope, website);
  expect(verify({})).toThrow(/verified_url .* https:\/\/shop.test\/sale\/$/);
  expect(verify(site)).toThrow(/verified_url .* shop.test$/);
});

test.each<[string, VerificationScope, boolean]>([
  ['https://shop.test/sale', {}, true],
  ['https://SHOP.test/s%61le/shoes?size=5', {}, true],
  ['https://shop.test/sales', {}, false],
  ['https://shop.test/about', {}, false],
  ['https://shop.test/about', whole, true],
  ['http://shop.test/sale', {}, false],
  ['https://shop.test/sale', { verificationSite: null, verificationStart: null, verificationPrefix: null }, true],
  ['https://www.shop.test/about', site, true],
  ['https://evil.test/about', site, false],
  ['https://beta.test/', { verificationStart: 'https://beta.test/a', ...whole }, true],
  ['https://me@shop.test/sale', {}, false],
  ['https://shop.test/sale/%2e%2e%2Fadmin', {}, false],
  ['https://shop.test/sale%5C', {}, false],
  ['https://shop.test/sale/%', {}, false],
  [`https://shop.test/sale/${'a'.repeat(2048)}`, {}, false],
  ['the sale page', {}, false],
])('%s within %j: %s', (address, scope, expected) => {
  const verify = () => verifiedPage(address, scope, website);
  // The path s%61le is decoded to sale just for the comparison: the returned href keeps the escape
  // but has the host in lower case.
  if (expected) expect(verify()).toBe(new URL(address).href);
  else expect(verify).toThrow('verification_required');
});

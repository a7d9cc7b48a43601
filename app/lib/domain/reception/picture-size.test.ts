/*
 * Runs small hand-made headers of each picture format through isShowable, which needs no more than
 * the bytes that hold the size. The refused rows are too large, cut short, of an unknown kind, or
 * built so that the header alone would mislead about the size.
 */
import { expect, test } from 'vitest';
import { isShowable } from './picture-size.js';

/**
 * Each side becomes eight hex digits, four big-endian bytes: 3 turns into 00000003. The width
 * lands at byte 16 and the height at byte 20, where pixelsOf reads them.
 */
const png = (width: number, height: number) =>
  `89504e470d0a1a0a0000000d49484452${[width, height].map((side) => side.toString(16).padStart(8, '0')).join('')}`;
const gif = '47494638396103000200000000';

/** Their first bytes, in hexadecimal. */
test.each([
  ['a PNG', png(3, 2), true],
  ['a PNG of 23,000 × 23,000 dots', png(23_000, 23_000), false],
  ['a GIF', `${gif}21f90400000000002c000000000300020000`, true],
  ['a GIF whose first picture is larger than itself', `${gif}2c00000000ffffffff00`, false],
  ['a GIF that hides its first picture', `${gif}21f90100002c00002c00000000ffffffff00`, false],
  ['a JPEG', 'ffd8ffe000040000ffc2000b080002000301', true],
  ['a JPEG of 65,535 × 65,535 dots', 'ffd8ffe000040000ffc0000b08ffffffff01', false],
  ['a JPEG with a size that the window wouldn’t see', 'ffd8ffd00002ffc0000b080002000301', false],
  ['a WebP', '52494646300000005745425056503820240000007001009d012a03000200', true],
  ['a WebP of 16,383 × 16,383 dots', '52494646300000005745425056503820240000007001009d012aff3fff3f', false],
  ['a lossless WebP', '524946461e000000574542505650384c110000002f024000000007', true],
  ['a WebP with transparency', '524946465200000057454250565038580a00000010000000020000010000', true],
  ['a PNG that ends too soon', png(3, 2).slice(0, 40), false],
  ['something else', Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>').toString('hex'), false],
])('%s may be shown: %3$s', (_name, bytes, expected) => {
  // Every row is labelled as a PNG, because isShowable skips all up to the comma and goes by the
  // bytes.
  expect(isShowable(`data:image/png;base64,${Buffer.from(bytes, 'hex').toString('base64')}`)).toBe(expected);
});

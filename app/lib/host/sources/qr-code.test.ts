import { expect, test } from 'vitest';
import { qrCode } from './qr-code.js';

test.each([60, 650, 1200])(
  'an address of %i characters becomes a code of whole pixels that fills its place',
  async (length) => {
    const picture = Buffer.from((await qrCode('https://example.com/'.padEnd(length, 'a7F_'))).split(',')[1]!, 'base64');
    const width = picture.readUInt32BE(16);
    // Codes have 17 modules and 4 for each version, and a margin of 2 around them.
    const scale = Array.from({ length: 40 }, (_, version) => width / (25 + 4 * version)).find(Number.isInteger);
    expect(scale).toBeGreaterThanOrEqual(2);
    expect(width).toBeGreaterThanOrEqual(176);
  },
);

/** The window needs four bytes for each, however small the file is. */
const mostPixels = 40_000_000;

/**
 * Whether the window may unpack a data URL. It goes by the content, not by the type, so what has no known header may not
 * be shown.
 */
export function isShowable(dataURL: string): boolean {
  try {
    const pixels = pixelsOf(Buffer.from(dataURL.slice(dataURL.indexOf(',') + 1), 'base64'));
    return pixels > 0 && pixels <= mostPixels;
  } catch {
    // It ends within its header.
    return false;
  }
}

function pixelsOf(bytes: Buffer): number {
  const says = (at: number, text: string) => bytes.toString('latin1', at, at + text.length) === text;
  if (says(0, '\x89PNG') && says(12, 'IHDR')) return bytes.readUInt32BE(16) * bytes.readUInt32BE(20);
  if (says(0, 'GIF8')) return gifPixels(bytes);
  if (says(0, '\xff\xd8')) return jpegPixels(bytes);
  if (!says(0, 'RIFF')) return 0;
  if (says(8, 'WEBPVP8X')) return (bytes.readUIntLE(24, 3) + 1) * (bytes.readUIntLE(27, 3) + 1);
  if (says(8, 'WEBPVP8 ')) return (bytes.readUInt16LE(26) & 0x3fff) * (bytes.readUInt16LE(28) & 0x3fff);
  const size = bytes.readUInt32LE(21);
  return says(8, 'WEBPVP8L') ? ((size & 0x3fff) + 1) * (((size >> 14) & 0x3fff) + 1) : 0;
}

/** Extensions of a fixed length. The window takes it for granted, whatever the file says. */
const lengths = new Map([
  [0x01, 12],
  [0xf9, 4],
  [0xff, 11],
]);

/** The first picture may be larger than the whole claims to be, which then grows. */
function gifPixels(bytes: Buffer): number {
  const colours = bytes.readUInt8(10);
  let at = 13 + (colours & 0x80 ? 3 * 2 ** ((colours & 7) + 1) : 0);
  while (bytes.readUInt8(at) === 0x21) {
    const length = lengths.get(bytes.readUInt8(at + 1));
    at += 2;
    if (length !== undefined && bytes.readUInt8(at) !== length) return 0;
    for (let length; (length = bytes.readUInt8(at++));) at += length;
  }
  if (bytes.readUInt8(at) !== 0x2c) return 0;
  const [left, top, width, height] = [1, 3, 5, 7].map((place) => bytes.readUInt16LE(at + place));
  return Math.max(bytes.readUInt16LE(6), left! + width!) * Math.max(bytes.readUInt16LE(8), top! + height!);
}

/** Only what may stand before the size and has a length: behind anything else the window might find another size. */
function jpegPixels(bytes: Buffer): number {
  for (let at = 2; bytes.readUInt8(at) === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes.readUInt8(at + 1);
    const isTable = [0xc4, 0xcc, 0xdb, 0xdd, 0xfe].includes(marker) || (marker >= 0xe0 && marker <= 0xef);
    if (!isTable) return marker >= 0xc0 && marker <= 0xcf ? bytes.readUInt16BE(at + 5) * bytes.readUInt16BE(at + 7) : 0;
  }
  return 0;
}

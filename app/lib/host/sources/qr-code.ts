const margin = 2;
/** The least that a window shows, in pixels. */
const width = 176;

/** A picture of the address as a data URL. No phone reads modules that aren't all of one size, so each has whole pixels. */
export async function qrCode(address: string): Promise<string> {
  const { default: drawing } = await import('qrcode');
  const strength = { errorCorrectionLevel: 'L' } as const;
  const modules = drawing.create(address, strength).modules.size + 2 * margin;
  const scale = Math.max(2, Math.ceil(width / modules));
  return drawing.toDataURL(address, { ...strength, margin, scale });
}

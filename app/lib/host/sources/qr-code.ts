/** A picture of the address as a data URL, coarse enough for a phone to read from a screen. */
export async function qrCode(address: string): Promise<string> {
  const { default: drawing } = await import('qrcode');
  return drawing.toDataURL(address, { width: 224, margin: 2, errorCorrectionLevel: 'L' });
}

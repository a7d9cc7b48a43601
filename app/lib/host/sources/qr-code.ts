/** A picture of the address as a data URL, coarse enough for a phone to read from a screen. */
export async function qrCode(address: string): Promise<string> {
  const { toDataURL } = await import('qrcode');
  return toDataURL(address, { width: 224, margin: 2, errorCorrectionLevel: 'L' });
}

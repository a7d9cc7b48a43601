import { Failure } from '../../contracts/failure.js';
import { requestBytes, type Fetcher } from '../../infrastructure/http.js';
import { dataURL, isPicture } from '../pictures.js';

/** Where the hosted service keeps screenshots: an account's label, below it possibly a bucket's. */
const storage = /^(?:[a-z0-9-]+\.)?[0-9a-f]{32}\.storage\.tavirn\.example$/;

/** The picture as a data URL, or the empty text where it can't be had. */
export function createScreenshotClient({ fetcher }: { fetcher: Fetcher }) {
  return async (address: string): Promise<string> => {
    const url = URL.canParse(address) ? new URL(address) : undefined;
    const own = url?.protocol === 'https:' && !url.port && !url.username && !url.password && storage.test(url.hostname);
    if (!own) throw new Failure('image_unavailable');
    try {
      const limits = { fetcher, timeout: 4000, maxBytes: 1024 * 1024 };
      const { response, bytes } = await requestBytes(url, { credentials: 'omit' }, limits);
      return isPicture(response) && bytes.length > 0 ? dataURL(response, bytes) : '';
    } catch {
      return '';
    }
  };
}

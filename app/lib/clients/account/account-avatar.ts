import { Failure } from '../../contracts/failure.js';
import { requestBytes, type Fetcher } from '../../infrastructure/http.js';
import { dataURL, isPicture } from '../pictures.js';

const hosts = /^(avatars\.githubusercontent\.com|(.+\.)?googleusercontent\.com)$/;

/** The address of a picture on a host that is trusted for it, else ''. */
export function avatarURL(value: unknown): string {
  if (typeof value !== 'string' || value.length > 2048 || !URL.canParse(value)) return '';
  const url = new URL(value);
  const plain = url.protocol === 'https:' && !url.username && !url.password && !url.port;
  return plain && hosts.test(url.hostname) ? url.href : '';
}

interface Picture {
  source: string;
  identity: unknown;
  replaced: AbortController;
  /** A data URL once it was fetched. */
  data: string;
  loading?: Promise<string>;
}

export function createAccountAvatar({ fetcher }: { fetcher: Fetcher }) {
  const show = (source: string, identity: unknown): Picture => {
    return { source, identity, replaced: new AbortController(), data: '' };
  };
  let current = show('', undefined);

  async function load(picture: Picture): Promise<string> {
    const { response, bytes } = await requestBytes(
      picture.source,
      { credentials: 'omit', signal: picture.replaced.signal },
      {
        fetcher,
        timeout: 3000,
        maxBytes: 512 * 1024,
        validate(answer) {
          if (!isPicture(answer)) throw new Failure('avatar_unavailable');
        },
      },
    );
    if (picture !== current || !bytes.length) return '';
    picture.data = dataURL(response, bytes);
    return picture.data;
  }

  return {
    /** The identity tells whose picture it is: `get` answers for that one only. */
    set(address: unknown, identity?: unknown): void {
      const source = avatarURL(address);
      if (source === current.source && identity === current.identity) return;
      current.replaced.abort();
      current = show(source, identity);
    },

    /** A data URL, or '' whenever there is no picture to show. */
    async get(identity: unknown): Promise<string> {
      const picture = current;
      if (!picture.source || identity !== picture.identity) return '';
      if (picture.data) return picture.data;
      picture.loading ??= load(picture)
        .catch(() => '')
        .finally(() => (picture.loading = undefined));
      return picture.loading;
    },
  };
}

export type AccountAvatar = ReturnType<typeof createAccountAvatar>;

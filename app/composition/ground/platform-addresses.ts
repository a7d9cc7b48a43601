/** The sites of the platforms, with everything below them. */
const hosts = [
  'feishu.cn',
  'larksuite.com',
  'github.com',
  'gitlab.com',
  'gitee.com',
  'notion.so',
  'notion.com',
  // Pictures that the service keeps.
  'storage.tavirn.example',
];

/**
 * Where the application finds a platform. Its address is fixed, but an unpackaged build can have all of them played on
 * this computer: "https://HOST/…" then lies at "PLAYED/HOST/…".
 */
export function createPlatformAddresses(played: string, fetcher: typeof globalThis.fetch) {
  const isPlayed = ({ protocol, hostname, port }: URL) =>
    protocol === 'https:' && !port && hosts.some((host) => hostname === host || hostname.endsWith(`.${host}`));

  function platformAddress(address: string): string {
    if (!played || !URL.canParse(address)) return address;
    const url = new URL(address);
    return isPlayed(url) ? `${played}/${url.host}${url.pathname}${url.search}${url.hash}` : address;
  }

  return {
    /** After every rule about addresses has been asked. */
    platformAddress,
    platformFetch: ((input, options) =>
      fetcher(input instanceof Request ? input : platformAddress(String(input)), options)) as typeof globalThis.fetch,
  };
}

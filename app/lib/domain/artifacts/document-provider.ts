const hosts = { feishu: 'feishu.cn', lark: 'larksuite.com' } as const;

/** Whose document lies at this address: each company has a subdomain of its own. */
export function documentProvider(address: string): keyof typeof hosts | undefined {
  if (!URL.canParse(address)) return undefined;
  const { protocol, username, password, port, hostname } = new URL(address);
  if (protocol !== 'https:' || username || password || port) return undefined;
  const providers = Object.keys(hosts) as (keyof typeof hosts)[];
  return providers.find((name) => hostname === hosts[name] || hostname.endsWith(`.${hosts[name]}`));
}

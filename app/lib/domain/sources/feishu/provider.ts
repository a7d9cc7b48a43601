import { Failure } from '../../../contracts/failure.js';

/** The id of an app that somebody has made there. */
export const appForm = /^cli_[a-zA-Z0-9_-]{4,120}$/;

/** Feishu and Lark are one platform under two names, each with addresses and kinds of documents of its own. */
const providers = {
  feishu: {
    id: 'feishu',
    name: '飞书',
    api: 'https://open.feishu.cn',
    accounts: 'https://accounts.feishu.cn',
    /** Every company has a subdomain of it. */
    host: 'feishu.cn',
    kinds: ['docx', 'sheet', 'slides', 'whiteboard', 'bitable'],
  },
  lark: {
    id: 'lark',
    name: 'Lark',
    api: 'https://open.larksuite.com',
    accounts: 'https://accounts.larksuite.com',
    host: 'larksuite.com',
    kinds: ['docx', 'sheet', 'bitable'],
  },
} as const;

export type DocumentProvider = keyof typeof providers;
export const documentProviders = Object.keys(providers) as DocumentProvider[];

export interface ProviderFacts {
  readonly id: DocumentProvider;
  readonly name: string;
  /** Where its open platform listens. Never taken from anybody. */
  readonly api: string;
  readonly accounts: string;
  readonly host: string;
  readonly kinds: readonly string[];
}

export function larkProvider(id: string = 'feishu'): ProviderFacts {
  if (!Object.hasOwn(providers, id)) throw new Failure('unsupported_origin_platform');
  return providers[id as DocumentProvider];
}

/** Whose document lies at this address. */
export function documentProvider(address: unknown): DocumentProvider | undefined {
  if (typeof address !== 'string' || !URL.canParse(address)) return undefined;
  const { protocol, username, password, port, hostname } = new URL(address);
  if (protocol !== 'https:' || username || password || port) return undefined;
  return documentProviders.find((id) => {
    const { host } = providers[id];
    return hostname === host || hostname.endsWith(`.${host}`);
  });
}

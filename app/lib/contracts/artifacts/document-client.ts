/** Reads Feishu or Lark documents as the user's own app. */
export interface DocumentClient {
  provider: 'feishu' | 'lark';
  /** Names the company that the app belongs to. */
  tenant(): Promise<string>;
  /** One call of the Open API, for a path below "/open-apis". Gives the answer's data. */
  request(path: string, body?: unknown): Promise<any>;
  /** The document at an address, behind its wiki page if it has one. The id is provider:kind:token. */
  locate(url: string): Promise<{ kind: string; externalId: string }>;
  /** Its own address; a whiteboard has none. */
  metadata(kind: string, token: string): Promise<{ url: string }>;
}

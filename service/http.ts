import type { IncomingMessage } from 'node:http';
import { Failure } from '../app/lib/contracts/failure.js';
import type { ServiceAnswers } from '../app/lib/contracts/service-answers.js';
import type { Account, Key } from './store.js';

export interface Answer {
  status: number;
  headers: Record<string, string>;
  body: string | Buffer;
}

/** One call of a desktop that showed a valid key. */
export interface Call {
  /** The parsed body of a POST. */
  data: any;
  query: URLSearchParams;
  /** As the caller addressed the service. */
  origin: string;
  key: Key;
  account: Account;
  /** The id in the device header, '' without one. It needn't be bound yet. */
  device: string;
  /** The one in the path, '' without one. */
  id: string;
  /** That of a part of it, such as a remark of a round, '' without one. */
  partId: string;
}

type WithoutQuery<Path> = Path extends `${infer Place}?${string}` ? Place : Path;

/** By method and path, such as "GET /api/v1/account". What a handler returns is answered as JSON. */
export type Routes<Input = Call> = Record<string, (call: Input) => unknown> & {
  [Path in keyof ServiceAnswers as `${'GET' | 'POST'} ${WithoutQuery<Path>}`]?: (call: Input) => ServiceAnswers[Path];
};

/** For a path that is put together: an object literal would take its type away. */
export const route = <Name extends string>(name: Name, handler: NonNullable<Routes[Name]>) =>
  ({ [name]: handler }) as Routes;

export const json = (status: number, value: unknown): Answer => ({
  status,
  headers: { 'content-type': 'application/json', 'cache-control': 'no-store' },
  body: JSON.stringify(value),
});

export const refuse = (status: number, code: string) => new Failure(code, { status });

export function check(condition: unknown, code: string, status = 400): asserts condition {
  if (!condition) throw refuse(status, code);
}

export const readBody = async (request: IncomingMessage) => (await readBytes(request)).toString();

export async function readBytes(request: IncomingMessage, limit = 1024 * 1024): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > limit) throw refuse(413, 'request_too_large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Only JSON sent as such: a page in the browser can't send that to another origin unasked. */
export async function readJSON(request: IncomingMessage): Promise<any> {
  check(/^application\/json\b/i.test(request.headers['content-type'] ?? ''), 'json_required', 415);
  const body = await readBody(request);
  let value: unknown;
  try {
    value = JSON.parse(body);
  } catch {
    throw refuse(400, 'invalid_json');
  }
  check(value && typeof value === 'object', 'invalid_json');
  return value;
}

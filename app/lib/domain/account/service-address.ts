/*
 * Validates the origin and the path of a service call separately; each check returns its input
 * unchanged or throws a Failure.
 */
import { Failure } from '../../contracts/failure.js';

const loopback = new Set(['127.0.0.1', 'localhost']);

/** The bare https origin of a hosted service; a development build may also use http on this machine. */
export function serviceOrigin(address: unknown, development = false): string {
  const url = typeof address === 'string' && URL.canParse(address) ? new URL(address) : undefined;
  const allowed =
    url?.protocol === 'https:' || (development && url?.protocol === 'http:' && loopback.has(url.hostname));
  if (!url || !allowed || url.origin !== address || url.username || url.password) {
    throw new Failure('service_url_must_be_https_origin');
  }
  return url.origin;
}

const pathCharacters = /^\/api\/v1\/[A-Za-z0-9_/?=&.+%:-]+$/;
const climbing = /\.\.|%2e|%2f|%5c/i;

export function apiPath(path: unknown): string {
  // Only the part before the question mark is searched for climbing, so query values may hold dots
  // and encoded slashes.
  if (typeof path !== 'string' || !pathCharacters.test(path) || climbing.test(path.split('?', 1)[0]!)) {
    throw new Failure('invalid_api_path');
  }
  return path;
}

import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';

/** For each program that calls out, before its first call. */
export function prepareNetwork(): void {
  // Node.js gives each address of a name a quarter of a second, in which a slow line opens no connection.
  setDefaultAutoSelectFamilyAttemptTimeout(2000);
}

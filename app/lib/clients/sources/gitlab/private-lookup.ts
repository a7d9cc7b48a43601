import type { LookupAddress } from 'node:dns';
import type { LookupFunction } from 'node:net';
import { Failure } from '../../../contracts/failure.js';
import { privateGitlabAddress } from '../../../domain/artifacts/artifact-identity.js';

type Resolved = (error: NodeJS.ErrnoException | null, addresses: LookupAddress[]) => void;
export type Resolve = (host: string, options: { all: true }, done: Resolved) => void;

const families: Record<string, number> = { IPv4: 4, IPv6: 6 };

/**
 * Names for plain http: one public address among a name's addresses refuses it, and the socket connects to what was
 * looked at here, so that nobody can change the answer in between.
 */
export const privateGitlabLookup =
  (resolve: Resolve): LookupFunction =>
  (host, options, done) => {
    const fail = (error: Error) => done(error, []);
    resolve(host, { all: true }, (error, addresses) => {
      if (error) return fail(error);
      if (!addresses.length || !addresses.every(({ address }) => privateGitlabAddress(address))) {
        return fail(new Failure('gitlab_http_private_required'));
      }
      const family = families[options.family ?? ''] ?? options.family;
      const fitting = addresses.filter((entry) => !family || entry.family === family);
      const [first] = fitting;
      if (!first) fail(new Failure('gitlab_network_unavailable'));
      else if (options.all) done(null, fitting);
      else done(null, first.address, first.family);
    });
  };

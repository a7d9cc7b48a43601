import { createPublicKey, verify } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { Failure } from '../../lib/contracts/failure.js';
import type { ReleaseNotes } from '../shell.js';

/** Where updates come from and whose signature they carry: "app-update.yml", written by the build. */
interface FeedSettings {
  url: string;
  /** Ed25519, DER in Base64. */
  publicKey: string;
}

/** One released package. The feed is `{ release, signature }`: this record as a JSON text, and that text's signature. */
export interface Release {
  /** The kind of installation it is made for, such as "appimage-linux-x64". */
  target: string;
  version: string;
  /** Relative to the feed. */
  file: string;
  size: number;
  /** Hexadecimal. */
  sha512: string;
  releaseNotes?: ReleaseNotes;
  releaseNotesEn?: ReleaseNotes;
}

export async function readFeedSettings(file: string): Promise<FeedSettings> {
  const text = await readFile(file, 'utf8');
  const value = (name: string) => new RegExp(`^${name}:[ \\t]*(['"]?)(\\S+)\\1[ \\t]*$`, 'm').exec(text)?.[2];
  const settings = { url: value('url'), publicKey: value('publicKey') };
  if (!settings.url || !settings.publicKey) throw new Failure('update_feed_invalid');
  return settings as FeedSettings;
}

/** The release that the feed offers for this target; fails unless the build's key has signed every word of it. */
export function openFeed(text: string, publicKey: string, target: string): Release {
  const { release, signature } = JSON.parse(text) as { release?: unknown; signature?: unknown };
  if (typeof release !== 'string' || typeof signature !== 'string') throw new Failure('update_feed_invalid');
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  if (
    key.asymmetricKeyType !== 'ed25519' ||
    !verify(null, Buffer.from(release), key, Buffer.from(signature, 'base64'))
  ) {
    throw new Failure('update_signature_invalid');
  }
  const value = JSON.parse(release) as Release;
  const sound =
    value.target === target &&
    /^\d+\.\d+\.\d+(-[\w.-]+)?$/.test(value.version) &&
    typeof value.file === 'string' &&
    Number.isSafeInteger(value.size) &&
    value.size > 0 &&
    /^[0-9a-f]{128}$/.test(value.sha512);
  if (!sound) throw new Failure('update_feed_invalid');
  return value;
}

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Model } from '../model.js';

export interface Surroundings {
  /** Its own, and empty. */
  home: string;
  model: Model;
}

/** A conversation with its user. */
export interface Conversation {
  type(line: string): Promise<void>;
  close(): Promise<void>;
}

export interface RealAgent<Opened extends Conversation = Conversation> {
  /** What has to run before anybody can speak to it. */
  start?(): Promise<void>;
  open(): Promise<Opened>;
  /** What its user does after Tavirn has been added, so that it may work. */
  allow?(): Promise<void>;
  /** Damages what Tavirn has set up, as another program may. */
  damage(): Promise<void>;
}

const installed = join(import.meta.dirname, '../../../.setup/agents');

/** A program of an npm package, as `npm run test:agents` has installed it. */
export function programOf(npmPackage: string, path: string): string {
  const folder = readdirSync(installed).find((name) => name.startsWith(`${npmPackage}@`));
  return join(installed, folder!, 'node_modules', path);
}

/** Nothing of whoever runs the tests. */
export const environmentOf = (home: string): NodeJS.ProcessEnv => ({
  HOME: home,
  PATH: `${home}/bin:/usr/bin:/bin`,
  LANG: 'C.UTF-8',
  SHELL: '/bin/sh',
  TMPDIR: process.env.TMPDIR,
});

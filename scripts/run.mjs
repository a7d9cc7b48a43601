import { spawn } from 'node:child_process';
import { once } from 'node:events';

/**
 * For many programs that only speak with this computer: each Node.js reads these certificates for as long as the rest
 * of its start takes. Who downloads something all the same finds them under the other name.
 */
export function withoutCertificates({ NODE_EXTRA_CA_CERTS: certificates, ...environment }) {
  return certificates ? { ...environment, TAVIRN_DOWNLOAD_CERTIFICATES: certificates } : environment;
}

/** Runs a command to its end in this terminal; resolves with its exit code, 1 when a signal ended it. */
export function run(command, args, options = {}) {
  return new Promise((done, fail) => {
    const child = spawn(command, args, { stdio: 'inherit', ...options });
    child.on('error', fail).on('close', (code) => done(code ?? 1));
  });
}

/** The same, keeping what it prints. */
export function runQuietly(command, args, options = {}) {
  return new Promise((done, fail) => {
    const child = spawn(command, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text) => (output += text));
    }
    child.on('error', fail).on('close', (code) => done({ code: code ?? 1, output }));
  });
}

/**
 * Starts a process that lives beside this script: in a group of its own, so that Ctrl-C leaves the order of ending to
 * us, and gone at the latest with this script, however that ends.
 */
export function startBeside(command, args, options) {
  const bound =
    process.platform === 'linux' ? ['setpriv', '--pdeathsig', 'TERM', command, ...args] : [command, ...args];
  return spawn(bound[0], bound.slice(1), { detached: true, ...options });
}

export async function end(child) {
  if (!child || child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  await once(child, 'exit');
}

/** Ends the script with one sentence for the reader instead of a stack trace. */
export class Sorry extends Error {}

/** Runs a script's main function; what it returns is the exit code. */
export async function main(work) {
  try {
    process.exitCode = (await work()) ?? 0;
  } catch (error) {
    console.error(error instanceof Sorry ? error.message : error);
    process.exitCode = 1;
  }
}

import { spawn } from 'node:child_process';
import { Failure } from '../../lib/contracts/failure.js';

interface Dependencies {
  environment?: NodeJS.ProcessEnv;
  print?: (line: string) => void;
  /** Whether somebody may read what is printed. */
  terminal?: boolean;
  /** A browser that this call starts may live on: after this long without a refusal it counts as open. */
  patience?: number;
}

/** Opens an address in the user's browser; where none opens, the terminal shows it. */
export function createOpenAddress(deps: Dependencies = {}) {
  const { environment = process.env, print = console.log, terminal = process.stdout.isTTY, patience = 3000 } = deps;

  return async function openAddress(address: string): Promise<void> {
    const { href } = new URL(address);
    // There a browser would open where nobody sees it.
    const isVirtual = Boolean(environment.TAVIRN_VIRTUAL_DISPLAY);
    const hasDisplay = Boolean(environment.DISPLAY || environment.WAYLAND_DISPLAY);
    if (!isVirtual && hasDisplay && (await opened(href))) return;
    if (!isVirtual && !terminal) throw new Failure('browser_unavailable');
    print(`Open this address in a browser: ${href}`);
  };

  async function opened(href: string): Promise<boolean> {
    const child = spawn('xdg-open', [href], { detached: true, stdio: 'ignore', env: environment });
    child.unref();
    return new Promise((done) => {
      const timer = setTimeout(() => done(true), patience);
      const settle = (success: boolean) => {
        clearTimeout(timer);
        done(success);
      };
      child.on('error', () => settle(false)).on('exit', (code) => settle(code === 0));
    });
  }
}

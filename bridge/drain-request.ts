import inspector from 'node:inspector';

let request!: () => void;

/** SIGUSR1 asks to finish the work in flight and to end. */
export const drainRequested = new Promise<void>((done) => (request = done));

/**
 * A signal that comes before its handler opens Node's debugger instead, on a free port since the launcher says so.
 * We take that as the request that it was.
 */
export function watchForDrain(): void {
  process.on('SIGUSR1', request);
  // Developers may have a debugger in every process from its start.
  if (inspector.url() && /inspect|require|import/.test(process.env.NODE_OPTIONS ?? '')) return;
  const look = setInterval(() => {
    if (!inspector.url()) return;
    clearInterval(look);
    inspector.close();
    request();
  }, 20);
  look.unref();
  // A busy computer may take its time to open it.
  setTimeout(() => clearInterval(look), 5000).unref();
}

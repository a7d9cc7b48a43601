import { createListeners, type Listeners } from '../listeners.js';
import type { AppEvents, Held, Off } from '../shell.js';

interface ClosingWindow {
  readonly destroyed: boolean;
  /** Raises the window's close event and closes it; false when a listener held it. */
  close(): boolean;
}

interface Dependencies {
  windows: () => ClosingWindow[];
  /** Ends the process and what belongs to it. */
  end: (code: number) => void;
}

/** The application's events, and the order in which it quits: request, windows, `quitting`, end. */
export function createAppEvents({ windows, end }: Dependencies) {
  const listeners = new Map<keyof AppEvents, Listeners<any[]>>();
  let closing = false;

  function raise<Event extends keyof AppEvents>(event: Event, ...args: Parameters<AppEvents[Event]>): void {
    listeners.get(event)?.tell(...args);
  }

  /** Raises an event whose default action its listeners may stop; true when one did. */
  function held(notify: (event: Held) => void): boolean {
    let prevented = false;
    let open = true;
    notify({ prevent: () => void (prevented ||= open) });
    open = false;
    return prevented;
  }

  function quit(): void {
    if (closing || held((event) => raise('quitRequest', event))) return;
    closing = true;
    try {
      for (const window of windows()) if (!window.destroyed && !window.close()) return;
    } finally {
      closing = false;
    }
    closing = true;
    raise('quitting');
    end(0);
  }

  return {
    raise,
    held,
    /** To be told after a window has closed for good. */
    windowClosed(): void {
      if (closing || windows().some((window) => !window.destroyed)) return;
      if (listeners.get('allWindowsClosed')?.any()) raise('allWindowsClosed');
      else quit();
    },
    quit,
    exit: (code: number) => end(code),
    on<Event extends keyof AppEvents>(event: Event, listener: AppEvents[Event]): Off {
      const list = listeners.get(event) ?? createListeners<any[]>();
      listeners.set(event, list);
      return list.add(listener as (...args: any[]) => void);
    },
  };
}

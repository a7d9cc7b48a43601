import { codeOf, Failure } from '../../lib/contracts/failure.js';
import { decode, encode } from '../page-side/codec.js';
import type { Down, Up } from '../page-side/side.js';
import { createListeners } from '../listeners.js';
import type { Held, Sender, ShellWindow, WindowOptions } from '../shell.js';
import type { Helper, HelperEvent } from './helper.js';

interface Dependencies {
  id: string;
  helper: Helper;
  options: WindowOptions;
  /** Where the page keeps its own storage. */
  storage: string;
  answer(channel: string, sender: Sender, args: unknown[]): unknown;
  held(notify: (event: Held) => void): boolean;
  focused(): void;
  closed(): void;
  now(): number;
  report(line: string): void;
}

type Page = { file: string } | { address: string };

const pageRestarts = 3;
const restartWindow = 60_000;

/** The window as it should be: a new helper gets it told again. */
export function createLinuxWindow(deps: Dependencies) {
  const { id, helper } = deps;
  const closing = createListeners<[Held]>();
  const navigating = createListeners<[Held]>();
  let frame: Sender = {};
  /** What the page was last told, by channel: it asks some things again and again. */
  const answers = new Map<string, { number: number; value: string }>();
  let page: Page | undefined;
  let loaded: Promise<unknown> = Promise.resolve();
  let shown = true;
  let minimized = false;
  let destroyed = false;
  let pagesLost: number[] = [];

  const tell = (run: string, input?: unknown) => {
    if (!destroyed) helper.tell(id, run, input);
  };

  function open(): void {
    helper.tell('windows', 'open', { id, options: deps.options, storage: deps.storage, shown, minimized });
  }

  function loadPage(): Promise<void> {
    frame = {};
    loaded = helper.ask(id, 'load', page);
    return loaded.then(() => {});
  }

  function loadAgain(): void {
    loadPage().catch((error: unknown) => deps.report(`The window's page could not be loaded again: ${codeOf(error)}`));
  }

  async function answer({ number, text }: HelperEvent): Promise<void> {
    const sender = frame;
    let reply: string;
    let asked = 0;
    try {
      // Any script of the page may have written it.
      const request = decode(text as string) as Up;
      const { channel, args } = request;
      asked = Number(request.number);
      const value = encode(await deps.answer(channel, sender, args));
      const last = answers.get(channel);
      const same = last?.number === request.known && last.value === value;
      if (!same && args.length === 0) answers.set(channel, { number: asked, value });
      reply = same ? encode({ number: asked, same } satisfies Down) : `{"number":${asked},"value":${value}}`;
    } catch (error) {
      reply = encode({ number: asked, failure: codeOf(error) } satisfies Down);
    }
    if (sender === frame) tell('answer', { number: number as number, text: reply });
  }

  function close(): boolean {
    if (deps.held(closing.tell)) return false;
    tell('destroy');
    gone();
    return true;
  }

  function gone(): void {
    destroyed = true;
    deps.closed();
  }

  const window: ShellWindow = {
    get destroyed() {
      return destroyed;
    },
    get minimized() {
      return minimized;
    },
    load(next) {
      // As WebKit writes it, who compares it with where the page wants to go.
      page = 'address' in next ? { address: new URL(next.address).href } : next;
      return loadPage();
    },
    show() {
      shown = true;
      tell('show');
    },
    hide() {
      shown = false;
      tell('hide');
    },
    focus: () => tell('focus'),
    restore: () => tell('restore'),
    onClose: closing.add,
    onNavigate: navigating.add,
    // WebKit opens no window by itself, and the helper never makes one for it.
    refusePopups() {},
    push: (channel, ...values) => tell('push', encode({ channel, values } satisfies Down)),
    isMainFrame: (sender) => sender === frame,
    async runScript(source) {
      await loaded;
      if (destroyed) throw new Failure('window_destroyed');
      const result = (await helper.ask(id, 'runScript', source)) as string | null;
      return result === null ? undefined : JSON.parse(result);
    },
    async clearCookiesAndCache() {
      if (destroyed) throw new Failure('window_destroyed');
      await helper.ask(id, 'clearCookiesAndCache');
    },
  };

  open();
  return {
    id,
    window,
    close,
    /** The helper is gone for good. */
    lost(): void {
      if (!destroyed) gone();
    },
    openAgain(): void {
      if (destroyed) return;
      open();
      if (page) loadAgain();
    },
    heard(event: HelperEvent): void {
      switch (event.event) {
        case 'asked':
          return void answer(event);
        case 'close':
          return void close();
        case 'focused':
          return deps.focused();
        case 'minimized':
          minimized = event.minimized as boolean;
          return;
        case 'navigated':
          // The helper has refused it already; the page never leaves.
          return navigating.tell({ prevent() {} });
        case 'pageLost':
          pagesLost = [...pagesLost.filter((time) => time > deps.now() - restartWindow), deps.now()];
          if (pagesLost.length <= pageRestarts) return loadAgain();
          deps.report("The window's page failed again and again; the window was closed.");
          tell('destroy');
          return gone();
      }
    },
  };
}

export type LinuxWindow = ReturnType<typeof createLinuxWindow>;

/*
 * Runs each enabled, linked plugin in a child process and passes hooks and tool calls on to it. A
 * reload starts the new copy first, holds back new calls, gives the running ones of the former
 * copy time to end, then publishes the new copy and stops the former. `copies` holds the published
 * copy for each plugin id, and `replaced` is what hooks and tool calls await before they look
 * there.
 */
import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { openSync, closeSync } from 'node:fs';
import { createSerialQueue } from '../../../app/lib/domain/serial-queue.js';
import { end } from '../processes.js';
import { hasTool, linkedPlugins, mayRun, readConfiguration, type Plugin } from './configuration.js';
import type { PluginAnswer, PluginCall } from './plugin-host.js';
import { files, type Host } from './state.js';

/** How long the calls of a replaced copy may still take. */
const settleLimit = 60_000;

interface Copy {
  plugin: Plugin;
  tools: string[];
  /**
   * Counts loads across all plugins: with two loaded at the start as 1 and 2, the first reload
   * gives 3.
   */
  generation: number;
  call(call: PluginCall): Promise<unknown>;
  /** Whether its running calls ended in time. */
  settled(): Promise<boolean>;
  stop(): Promise<void>;
}

/** The loaded plugins of a gateway. */
export function createPlugins(state: string, host: Host) {
  const copies = new Map<string, Copy>();
  /** New calls wait while a copy is being replaced. */
  let replaced: Promise<unknown> = Promise.resolve();
  let generations = 0;
  const reloads = createSerialQueue();

  async function load(plugin: Plugin): Promise<Copy> {
    const log = openSync(files(state).log, 'a');
    // Starts the running program's own script again, with a command that makes it host this
    // plugin.
    const child = fork(process.argv[1]!, ['plugin-host', JSON.stringify(plugin)], {
      env: { ...process.env, OPENCLAW_STATE: state },
      stdio: ['ignore', log, log, 'ipc'],
    });
    // The child has its own handles by now; ours would otherwise stay open after each load.
    closeSync(log);
    // A child that exits before it says anything gives an empty list, so `first` is undefined and
    // loading counts as failed instead of waiting forever.
    const [first] = (await Promise.race([once(child, 'message'), once(child, 'exit').then(() => [])])) as any[];
    if (!first?.loaded) {
      child.kill();
      throw new Error(`Plugin "${plugin.id}" could not be loaded.`);
    }
    return { plugin, tools: first.loaded, generation: ++generations, ...conversation(child) };
  }

  async function publish(id: string, copy: Copy) {
    copies.set(id, copy);
    await copy.call({ hook: 'gateway_start', context: {} });
  }

  async function loadAll() {
    const configuration = readConfiguration(state);
    for (const plugin of linkedPlugins(configuration).filter(({ id }) => mayRun(configuration, id))) {
      if (!copies.has(plugin.id)) await publish(plugin.id, await load(plugin));
    }
  }

  async function reload(id: string) {
    const configuration = readConfiguration(state);
    const plugin = linkedPlugins(configuration).find((linked) => linked.id === id);
    if (!plugin) throw new Error(`Plugin "${id}" is not associated with a tracked package install.`);
    if (!mayRun(configuration, id)) throw new Error(`Plugin "${id}" is not enabled.`);
    // Loaded before anything is held back, so a copy that fails to load leaves the former one at
    // work.
    const next = await load(plugin);
    const former = copies.get(id);
    const replacement = (async () => {
      if (former && !(await former.settled())) {
        await next.stop();
        throw new Error(`Work of plugin "${id}" did not settle.`);
      }
      await publish(id, next);
    })();
    // Waiting calls must not fail with the replacement. If the former copy didn't settle, it is
    // still in `copies` and takes them.
    replaced = replacement.catch(() => {});
    await replacement;
    await former?.stop();
    return { generation: next.generation };
  }

  return {
    loadAll,
    // One after another, because two overlapping reloads of a plugin would both take the same copy
    // for the former one.
    reload: (id: string) => reloads.add(() => reload(id)),
    /** What each plugin's handlers answer, by plugin id. */
    async hook(name: string, context: Record<string, unknown>): Promise<[id: string, answers: any[]][]> {
      await replaced;
      const answers = [...copies].map(async ([id, copy]): Promise<[string, any[]]> => {
        // A plugin that fails counts as one without answers, so the others are still heard.
        const given = await copy.call({ hook: name, context }).catch(() => []);
        return [id, given as any[]];
      });
      return Promise.all(answers);
    },
    async callTool(name: string, input: Record<string, unknown>, context: Record<string, unknown>) {
      await replaced;
      // If two plugins have a tool of that name, the one published first wins. A reload keeps its
      // place, since setting an existing key doesn't move it in a Map.
      const copy = [...copies.values()].find(({ tools }) => tools.includes(name));
      const offered = copy && hasTool(readConfiguration(state), host, copy.plugin, name);
      if (!offered) throw new Error(`there is no tool ${name}`);
      return copy.call({ tool: name, input, context });
    },
    stop: () => Promise.all([...copies.values()].map((copy) => copy.stop())),
  };
}

export type Plugins = ReturnType<typeof createPlugins>;

function conversation(child: ChildProcess): Omit<Copy, 'plugin' | 'tools' | 'generation'> {
  const waiting = new Map<number, (answer: PluginAnswer) => void>();
  let idle = () => {};
  let calls = 0;
  child.on('message', (answer: PluginAnswer) => waiting.get(answer.id)?.(answer));
  child.on('exit', () => {
    for (const [id, end] of waiting) end({ id, error: 'the plugin has ended' });
  });

  return {
    async call(call) {
      const id = ++calls;
      const answer = await new Promise<PluginAnswer>((done) => {
        waiting.set(id, done);
        // Once the child has exited, no further exit event would end this call; the failed send
        // does.
        child.send({ ...call, id }, (error) => error && done({ id, error: error.message }));
      });
      waiting.delete(id);
      // Comes before the throw below, so that failed calls count as ended too.
      if (!waiting.size) idle();
      if (answer.error !== undefined) throw new Error(answer.error);
      return answer.value;
    },
    settled() {
      if (!waiting.size) return Promise.resolve(true);
      return new Promise((done) => {
        const late = setTimeout(() => done(false), settleLimit);
        // There is room for one waiter: a second `settled` during the wait would take the place of
        // the first, which then reports false after the limit.
        idle = () => {
          clearTimeout(late);
          done(true);
        };
      });
    },
    stop: () => end(child),
  };
}

/*
 * Imports one plugin, lets it register its hooks and tools in two maps, and then answers calls
 * that come over the IPC channel. The tools' names go out last, which tells the parent that calls
 * may begin. An answer carries the id of its call, so calls may overlap and end in another order.
 */
import { pathToFileURL } from 'node:url';
import type { Plugin } from './configuration.js';

/** A process of its own for one loaded copy of a plugin: only so does a reload read all of its modules anew. */

export type PluginCall = { context: Record<string, unknown> } & (
  { hook: string } | { tool: string; input: Record<string, unknown> }
);
export type PluginAnswer = { id: number; value?: unknown; error?: string };

type Handler = (event: object, context: object) => unknown;
type ToolFactory = (context: object) => { execute(callId: string, input: object): Promise<{ details: unknown }> };

export async function hostPlugin({ entry, tools: declared }: Plugin): Promise<void> {
  const hooks = new Map<string, Handler[]>();
  const tools = new Map<string, ToolFactory>();
  process.on('disconnect', () => process.exit());
  process.on('message', (call: PluginCall & { id: number }) => {
    void answer(call)
      .then(
        (value) => ({ id: call.id, value }),
        (error: unknown) => ({ id: call.id, error: error instanceof Error ? error.message : String(error) }),
      )
      .then((result: PluginAnswer) => process.send!(result));
  });

  async function answer(call: PluginCall & { id: number }) {
    let active = true;
    const assertActive = () => {
      if (!active) throw new Error('this invocation is over');
    };
    try {
      if ('hook' in call) {
        const context = { ...call.context, hookInvocation: { assertActive } };
        // Awaited here, or `finally` would end the invocation while handlers still run. They run
        // side by side, and the first to fail fails the whole call. A hook without handlers gives
        // an empty list.
        return await Promise.all((hooks.get(call.hook) ?? []).map((handler) => handler({}, context)));
      }
      const tool = tools.get(call.tool)!({ ...call.context, assertInvocationCurrent: assertActive });
      return (await tool.execute(`call-${call.id}`, call.input)).details;
    } finally {
      active = false;
    }
  }

  const module = (await import(pathToFileURL(entry).href)) as { default: { register(api: object): void } };
  module.default.register({
    logger: { info: console.log, warn: console.warn },
    on: (event: string, handler: Handler) => hooks.set(event, [...(hooks.get(event) ?? []), handler]),
    registerTool(factory: ToolFactory, { name }: { name: string }) {
      // Thrown into `register`, so a plugin that lets it pass never gets as far as reporting
      // itself loaded.
      if (!declared.includes(name)) throw new Error(`the manifest doesn't declare ${name}`);
      tools.set(name, factory);
    },
  });
  // The parent takes the first message as the outcome of loading, so nothing may be sent before
  // this.
  process.send!({ loaded: [...tools.keys()] });
}

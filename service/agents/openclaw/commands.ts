import { resolve } from 'node:path';
import { inWords } from '../script.js';
import {
  changeConfiguration,
  linkedPlugins,
  merged,
  patchAt,
  readConfiguration,
  readPlugin,
  valueAt,
} from './configuration.js';
import type { Run } from './conversations.js';
import { callGateway, GatewayUnreachable, runGateway, runningGateway } from './gateway.js';
import type { Host } from './state.js';

interface Option {
  type: 'boolean' | 'string';
  summary: string;
}

export interface Command {
  /** What follows its name. */
  usage?: string;
  summary: string;
  options?: Record<string, Option>;
  /** Gives what it prints. */
  run(given: string[], options: Record<string, any>): Promise<string> | string;
}

/** What the program prints where it fails. */
export class Refusal extends Error {
  constructor(
    readonly output: string,
    readonly stream: 'stdout' | 'stderr' = 'stderr',
  ) {
    super(output);
  }
}

const json: Record<string, Option> = { json: { type: 'boolean', summary: 'Print JSON' } };

/** By their words, those that this release has. */
export function commandsOf(state: string, host: Host): Record<string, Command> {
  const capabilities: Record<string, Option> = host.recent
    ? { 'accept-capabilities': { type: 'boolean', summary: 'Accept what the plugin asks for' } }
    : {};
  const unset = (path: string) => {
    const advice = host.version === '2026.7.35' ? '. Run openclaw config validate to inspect config shape.' : '';
    if (!host.recent) return new Refusal(`Config path not found: ${path}${advice}`);
    const message = `Config path is valid but unset: ${path}. The runtime default applies.`;
    return new Refusal(JSON.stringify({ ok: false, error: { message } }), 'stdout');
  };

  return {
    'config get': {
      usage: '<path>',
      summary: 'Print a value of the configuration',
      options: json,
      run([path = '']) {
        const value = valueAt(readConfiguration(state), path);
        if (value === undefined) throw unset(path);
        return JSON.stringify(value, null, 2);
      },
    },
    'config set': {
      usage: '<path> <value>',
      summary: 'Change a value of the configuration',
      options: {
        'strict-json': { type: 'boolean', summary: 'Refuse a value that is no JSON' },
        ...(host.recent && {
          'expect-current-json': { type: 'string', summary: 'Write only if this is the value now' },
        }),
      },
      async run([path = '', text = ''], { 'expect-current-json': expected }) {
        if (path.endsWith('.allowConversationAccess') && !host.conversationPolicy) {
          throw new Refusal('Config validation failed: Unrecognized key: "allowConversationAccess"');
        }
        const value: unknown = JSON.parse(text);
        await changeConfiguration(state, (current) => {
          if (expected !== undefined && !isSame(valueAt(current, path), JSON.parse(expected))) {
            throw new Refusal(`Config value changed: ${path}`);
          }
          return merged(current, patchAt(path, value));
        });
        return `Updated ${path}.`;
      },
    },
    'plugins install': {
      usage: '<path>',
      summary: 'Install a plugin',
      options: {
        link: { type: 'boolean', summary: 'Load the folder where it is' },
        force: { type: 'boolean', summary: 'Trust the folder, or replace an installed plugin' },
        ...capabilities,
      },
      async run([path = ''], { link, force = false, 'accept-capabilities': accepted }) {
        if (!link) throw new Refusal('Only linked folders can be installed here: add --link.');
        if (force && !host.recent) throw new Refusal('`--force` is not supported with `--link`.');
        if (host.recent && !(force && accepted)) throw new Refusal('It takes --force and --accept-capabilities.');
        const folder = resolve(path);
        const { id } = readPlugin(folder);
        await changeConfiguration(state, (current) => {
          const paths = current.plugins?.load?.paths ?? [];
          return merged(current, { plugins: { load: { paths: [...new Set([...paths, folder])] } } });
        });
        return `Linked plugin "${id}": ${folder}`;
      },
    },
    'plugins enable': {
      usage: '<id>',
      summary: 'Let a plugin run',
      options: capabilities,
      async run([id = '']) {
        await changeConfiguration(state, (current) => {
          if (!linkedPlugins(current).some((plugin) => plugin.id === id)) {
            throw new Refusal(`Plugin "${id}" is not associated with a tracked package install.`);
          }
          const allow = current.plugins?.allow ?? [];
          const allowed = allow.length ? { allow: [...new Set([...allow, id])] } : {};
          return merged(current, { plugins: { ...allowed, entries: { [id]: { enabled: true } } } });
        });
        return `Enabled plugin "${id}".`;
      },
    },
    ...(host.recent && {
      'plugins reload': {
        usage: '<id>',
        summary: 'Replace the running copy of a plugin',
        options: capabilities,
        async run([id = '']: string[]) {
          const { generation } = await callGateway(state, 'plugins.reload', { id });
          return `Reloaded plugin "${id}" (generation ${generation}).`;
        },
      },
    }),
    'gateway run': {
      summary: 'Run the gateway',
      async run() {
        await runGateway(state);
        return '';
      },
    },
    'gateway status': {
      summary: 'Tell how the gateway is',
      options: json,
      async run() {
        const { port = 0, pid } = runningGateway(state) ?? {};
        const url = `ws://127.0.0.1:${port}`;
        const ok = await callGateway(state, 'health', {}, 5000).then(
          () => true,
          () => false,
        );
        return JSON.stringify({
          service: { runtime: ok ? { status: 'running', pid } : { status: 'stopped' } },
          config: { cli: { parsed: { gateway: { mode: 'local' } } } },
          gateway: { port, probeUrl: url },
          port: { port, listeners: ok ? [{ pid }] : [] },
          rpc: { ok, url },
        });
      },
    },
    'gateway call': {
      usage: '<method>',
      summary: 'Call a method of the gateway',
      options: {
        params: { type: 'string', summary: 'Its parameters as JSON' },
        'expect-final': { type: 'boolean', summary: 'Wait until an agent is done' },
        timeout: { type: 'string', summary: 'Milliseconds to wait' },
        ...json,
      },
      async run([method = ''], { params = '{}', timeout = '10000', 'expect-final': expectFinal }) {
        const given = { ...JSON.parse(params), ...(expectFinal && { expectFinal }) };
        try {
          return JSON.stringify(await callGateway(state, method, given, Number(timeout)));
        } catch (error) {
          if (!host.recent || !(error instanceof GatewayUnreachable)) throw error;
          const failure = { type: 'gateway_transport_error', reason: error.message };
          throw new Refusal(JSON.stringify({ ok: false, error: failure }), 'stdout');
        }
      },
    },
    agent: {
      usage: '<message>',
      summary: 'Say something to an agent, and read what it did',
      options: { to: { type: 'string', summary: 'The name of the conversation: "main" if nothing is said' } },
      async run([message = ''], { to = 'main' }) {
        const { sessionId } = await callGateway(state, 'sessions.open', {
          name: to,
          messageChannel: 'terminal',
          requesterSenderId: 'you',
        });
        await callGateway(state, 'agent', { sessionId, message, expectFinal: true });
        const { runs } = await callGateway(state, 'sessions.get', { sessionId });
        const { steps } = (runs as Run[]).at(-1)!;
        return inWords(steps);
      },
    },
  };
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

/*
 * Connects the finder of local agents, the runtime host, the driver, Claude's set-up and the
 * plugin packages with the environment and paths of the ground. Callers that work by agent name go
 * through `runtime`: detection and home get the search path filled in, installers are looked up by
 * name, and the summary joins the installed plugin version with the driver's check. Some values
 * are read once during composition, others through functions at use, which decides whether a later
 * change still reaches them.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { createNativePackages } from '../lib/application/runtimes/native-packages.js';
import { createPluginRegistry } from '../lib/clients/openclaw/plugin-registry.js';
import { accountFolder } from '../lib/domain/account/account-scope.js';
import { runCommand } from '../lib/host/commands.js';
import { createClaudeSetup } from '../lib/host/runtimes/claude-setup.js';
import { createRuntimeDriver } from '../lib/host/runtimes/driver/driver.js';
import { createLocalAgents } from '../lib/host/runtimes/local-agents.js';
import { createPluginReleases } from '../lib/host/runtimes/plugin-releases.js';
import { createRuntimeHost } from '../lib/host/runtimes/runtime-host.js';
import { createRuntimeSummary } from '../lib/host/runtimes/runtime-summary.js';
import * as standIn from '../stand-ins/index.js';
import { scriptModeVariable } from './environments.js';
import type { Ground } from './ground.js';

/** The agents besides OpenClaw: where they are, how they are set up, and the way into their conversations. */
export function composeNativeRuntimes(ground: Ground) {
  const { app, places, environments } = ground;
  const { home: userHome, searchPATH: searchPath, agentEnv: environment } = environments;
  // `environment()` is called here, so the finder keeps the values of this moment. The host and
  // the driver below get the function itself and can ask again.
  const agents = createLocalAgents({
    ...{ run: runCommand, platform: ground.platform, home: userHome, environment: environment() },
  });
  const host = createRuntimeHost({
    ...{ version: ground.metadata.version, searchPath, environment, node: app.executable },
    // The `!` checks nothing at run time: the host may ask for this folder only while there is a
    // profile.
    directory: () => accountFolder(places.root(), ground.profile()!),
    spaces: places.spaces,
    socket: places.socketFile,
  });
  const driver = createRuntimeDriver({ environment, now: Date.now, wait: pause });
  const claude = createClaudeSetup({ userHome, scripts: places.scripts(), scriptMode: scriptModeVariable });
  // Without a plugin package named in the metadata there is no registry, and
  // `createNativePackages` has to work from the shipped releases.
  const packages = createNativePackages({
    releases: createPluginReleases({ shipped: () => join(places.scripts(), 'integrations') }),
    registry: ground.metadata.tavirnPluginPackage
      ? createPluginRegistry({ origin: ground.build.pluginRegistry })
      : null,
  });

  return {
    agents,
    host,
    driver,
    packages,
    runtime: {
      summary: createRuntimeSummary({
        now: Date.now,
        installedVersion: packages.installedVersion,
        confirm: driver.checkRuntime,
      }),
      // The search path stands second here but third in `localAgentHome`; both are probably
      // strings to the compiler, so mind the order.
      detect: (runtime: string, binary?: string) => agents.detectLocalAgent(runtime, searchPath, binary),
      home: (runtime: string, binary: string) => agents.localAgentHome(runtime, binary, searchPath),
      installers: {
        'claude-code': claude.install,
        codex: standIn.installCodex,
        hermes: standIn.installHermes,
        'deepseek-harness': standIn.installDeepSeek,
        opencode: standIn.installOpenCode,
      },
      wired: claude.isWired,
      activateHermesPlugin: standIn.activateHermesPlugin,
    },
  };
}

export type NativeRuntimes = ReturnType<typeof composeNativeRuntimes>;

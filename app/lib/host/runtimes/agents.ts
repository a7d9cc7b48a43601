/*
 * Finds the native agent that belongs to a runtime's name. The record's type asks for an entry for
 * every `NativeRuntime`, so a name added there doesn't compile until its agent stands here.
 */
import { isNativeRuntime, type NativeRuntime } from '../../domain/runtimes/agents.js';
import type { NativeAgent } from './agent.js';
import { claudeCode } from './claude-code/agent.js';
import { codex } from './codex/agent.js';
import { deepSeekHarness } from './deepseek-harness/agent.js';
import { hermes } from './hermes/agent.js';
import { openCode } from './opencode/agent.js';

export const nativeAgents: Readonly<Record<NativeRuntime, NativeAgent>> = {
  'claude-code': claudeCode,
  codex,
  hermes,
  'deepseek-harness': deepSeekHarness,
  opencode: openCode,
};

/** Undefined for what is no native runtime. */
export const nativeAgent = (runtime: string): NativeAgent | undefined =>
  isNativeRuntime(runtime) ? nativeAgents[runtime] : undefined;

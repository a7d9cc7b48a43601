import { Failure } from '../../../contracts/failure.js';
import { installationSaved, missingPluginOwner } from '../../../domain/openclaw/command-output.js';
import { CommandError } from '../../commands.js';
import { openClawLimits, runOpenClaw, type OpenClawCommandLine } from '../command-line.js';

export type ReportStage = (stage: string) => void;

/** A step of an installation, and what is known of its failure. */
export class StepFailure extends Failure {
  constructor(
    code: string,
    cause: CommandError,
    /** OpenClaw kept the installation all the same. */
    readonly installPersisted: boolean,
  ) {
    super(code, { cause });
  }

  get cliExitCode(): number | undefined {
    return (this.cause as CommandError).exitCode;
  }
}

const limits = {
  version: openClawLimits.usual,
  cli_check: openClawLimits.usual,
  plugin_install: openClawLimits.install,
  permissions_save: openClawLimits.usual,
  plugin_enable: openClawLimits.enable,
};

type Stage = keyof typeof limits;

const writing: readonly Stage[] = ['plugin_install', 'permissions_save', 'plugin_enable'];

/** Nothing was written by then. */
export const forceRefused = 'openclaw_link_force_refused';

const texts: readonly (readonly [RegExp, string])[] = [
  [/--force`? is not supported with `?--link/, forceRefused],
  [/\bENOSPC\b|no space left on device/i, 'runtime_install_storage_full'],
  [/\bEACCES\b|permission denied/i, 'runtime_install_permission_denied'],
  [/invalid config\b|config(?:uration)? validation failed/i, 'openclaw_configuration_invalid'],
  [/(?:blocked|denied) by install policy/i, 'openclaw_install_policy_denied'],
  [/undergoing offline maintenance|could not acquire package lifecycle lease/i, 'openclaw_install_state_busy'],
];

function reasonOf(stage: Stage, text: string, { code }: CommandError): string {
  if (missingPluginOwner(text)) return 'openclaw_plugin_owner_unknown';
  if (code === 'ENOENT') return 'openclaw_cli_unavailable';
  if (code === 'EACCES' || code === 'EPERM') return 'openclaw_cli_permission_denied';
  return texts.find(([pattern]) => pattern.test(text))?.[1] ?? `openclaw_${stage}_failed`;
}

/** Runs the commands of an installation, each with its stage, its limit and its reasons to fail. */
export function createInstallerSteps(openClaw: OpenClawCommandLine, report: ReportStage) {
  return async function step(stage: Stage, ...args: string[]): Promise<string> {
    report(stage);
    const command = runOpenClaw(openClaw, args, { timeout: limits[stage] });
    try {
      return (await (stage === 'plugin_enable' ? hinted(command, () => report('plugin_enable_waiting')) : command))
        .stdout;
    } catch (error) {
      if (!(error instanceof CommandError)) throw error;
      const text = `${error.stderr}\n${error.stdout}`;
      const persisted = stage === 'plugin_install' && installationSaved(text);
      if (error.timedOut) throw new StepFailure(`openclaw_${stage}_timeout`, error, persisted);
      if (!writing.includes(stage)) throw error;
      throw new StepFailure(reasonOf(stage, text, error), error, persisted);
    }
  };
}

/** Tells the user after half a minute that a slow command is still at work. */
export async function hinted<Result>(work: Promise<Result>, hint: () => void): Promise<Result> {
  const timer = setTimeout(hint, 30_000).unref();
  try {
    return await work;
  } finally {
    clearTimeout(timer);
  }
}

import type { AccountContext } from '../../../contracts/account.js';
import { Failure } from '../../../contracts/failure.js';
import type { Frozen, GitlabConnection, ProfileView, UpdateProfile } from '../../../contracts/profile.js';
import type { LocalGitlab } from '../../../contracts/sources/connections-state.js';
import type { GitlabCredentials } from '../../../clients/sources/gitlab/gitlab-client.js';
import { gitlabInstance, nativeID } from '../../../domain/artifacts/artifact-identity.js';
import { beginning, sha256, str } from '../../../domain/facts.js';
import { publicGitlab } from '../../../domain/sources/gitlab/merge-requests.js';

type Instances = ProfileView['gitlab'];

interface Dependencies {
  captureContext(): AccountContext<Instances>;
  request(credentials: GitlabCredentials, path: string, signal: AbortSignal | undefined): Promise<any>;
  /** Runs a change that nothing else may run beside. */
  withChange<Result>(task: () => Promise<Result>): Promise<Result>;
  collector: {
    state(): Promise<LocalGitlab>;
    /** Resolves when the instances are no longer asked. */
    stop(): Promise<void>;
    resume(): void;
  };
  save: UpdateProfile;
  changed(): void;
}

/** From the window, unchecked. */
interface Input {
  action?: unknown;
  instance?: unknown;
  token?: unknown;
  ca?: unknown;
  enabled?: unknown;
  confirm?: unknown;
}

const longestName = 100;
const shortened = (value: unknown) => beginning(str(value), longestName);

/** The user's own GitLab instances. Each is proved before it is kept. */
export function createGitlabConfiguration(deps: Dependencies) {
  const { collector, withChange } = deps;

  async function proved(context: AccountContext<Instances>, connection: GitlabConnection): Promise<GitlabConnection> {
    const ask = async (path: string) => {
      const answer = await deps.request(connection, path, context.signal);
      context.assertCurrent();
      return answer;
    };
    const user = await ask('/user');
    const account_id = userId(user?.id);
    const version = await ask('/version');
    return {
      ...connection,
      account_id,
      display_name: shortened(user.username || user.name),
      version: shortened(version?.version),
    };
  }

  /** What becomes of an instance; null when it goes. */
  async function next(
    context: AccountContext<Instances>,
    instance: string,
    previous: Frozen<GitlabConnection> | undefined,
    { action, token, ca, enabled, confirm }: Input,
  ): Promise<GitlabConnection | null> {
    if (action === 'save') {
      const certificates = str(ca) || previous?.ca;
      return proved(context, {
        instance,
        token: str(token) || (previous?.token ?? ''),
        ...(certificates && { ca: certificates }),
        enabled: previous?.enabled ?? true,
      });
    }
    if (previous && action === 'toggle' && typeof enabled === 'boolean') return { ...previous, enabled };
    if (previous && action === 'remove' && confirm === true) return null;
    throw new Failure('invalid_channel_action');
  }

  async function change(context: AccountContext<Instances>, instance: string, input: Input): Promise<LocalGitlab> {
    context.assertCurrent();
    await collector.stop();
    const key = sha256(instance);
    const value = await next(context, instance, context.current()?.[key], input);
    await deps.save((profile) => {
      const { [key]: _, ...others } = profile.gitlab ?? {};
      if (!value) return { ...profile, gitlab: others };
      // Otherwise the next sign-in would do without it.
      return { ...profile, gitlab: { ...others, [key]: value }, localReset: false };
    }, context.assertCurrent);
    deps.changed();
    const state = await collector.state();
    context.assertCurrent();
    return state;
  }

  return {
    /** Without input: the state alone. */
    async execute(given?: unknown): Promise<LocalGitlab> {
      const context = deps.captureContext();
      if (given === undefined) {
        const state = await collector.state();
        context.assertCurrent();
        return state;
      }
      const input = (given ?? {}) as Input;
      const instance = gitlabInstance(input.instance);
      if (new URL(instance).hostname === publicGitlab) throw new Failure('gitlab_public_oauth_required');
      try {
        return await withChange(() => change(context, instance, input));
      } finally {
        // While the change holds its lease, nothing may be watched.
        collector.resume();
      }
    },
  };
}

function userId(value: unknown): string {
  try {
    return nativeID(value, true);
  } catch {
    throw new Failure('gitlab_invalid_response');
  }
}

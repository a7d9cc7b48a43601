/*
 * Lays out in one temporary folder what the Bridge works on, its configuration, state and inbox,
 * beside a scripted agent, and gives tests the means to feed it, start it and look at the results.
 * A test binds a pull request to a conversation, receives comments on it and launches the Bridge,
 * whose agent calls end in the script. Everything passes through files: the test steers the script
 * with marker files, and reads runs, order and history from what was written. `servedAccount` puts
 * the same account on a running service, which then has to know the device and its bindings.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { ArtifactBinding } from '../../../app/lib/contracts/artifacts/artifact-bindings.js';
import type { BridgeConfiguration, ReceiverRecord } from '../../../app/lib/contracts/bridge.js';
import { historyPartition } from '../../../app/lib/domain/account/account-scope.js';
import { createDeviceIdentity, signDevice } from '../../../app/lib/domain/account/device-proof.js';
import { bindingRequest } from '../../../app/lib/domain/artifacts/binding-request.js';
import { artifactIdentity } from '../../../app/lib/domain/artifacts/artifact-identity.js';
import type { ReceivedTask } from '../../../app/lib/domain/events/event-normalization.js';
import { createReceiverProcessHost } from '../../../app/lib/host/reception/receiver-process.js';
import { saveArtifactBinding } from '../../../app/lib/repositories/artifacts/artifact-store.js';
import { captureGithubSignals, signalDatabaseFile } from '../../../app/lib/repositories/reception/signal-inbox.js';
import { openDomainFile } from '../../../app/lib/repositories/storage/sqlite.js';
import type { LocalService } from '../../../service/server.js';
import { knownDevice } from '../device.js';
import { executable } from '../executables.js';
import { githubComment, hex } from '../signals.js';
import { temporaryFolder } from '../temporary.js';

const bridge = join(import.meta.dirname, '../../../bin/bridge');

/** Answers as a gateway does; each run leaves its message, and closes its receipt as the desktop would. */
const agentProgram = `
  import { appendFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
  const [folder, receipts, ...call] = process.argv.slice(2);
  const { idempotencyKey: batch_id, message, sessionId } = JSON.parse(call[call.indexOf('--params') + 1]);
  if (existsSync(folder + '/closed')) {
    const error = { type: 'gateway_transport_error', reason: 'connect ECONNREFUSED 127.0.0.1:1' };
    console.log(JSON.stringify({ ok: false, error }));
    process.exit(1);
  }
  appendFileSync(folder + '/order', '(');
  const number = Date.now() + '-' + process.pid;
  writeFileSync(folder + '/runs/' + number + '.json', JSON.stringify({ batch_id, message, sessionId, environment: process.env }));
  if (existsSync(folder + '/broken')) process.exit(1);
  while (existsSync(folder + '/hold')) await new Promise((done) => setTimeout(done, 20));
  if (!existsSync(folder + '/silent')) {
    mkdirSync(receipts, { recursive: true });
    writeFileSync(receipts + '/' + batch_id + '.json', JSON.stringify({ version: 1, batch_id, complete: true, operations: {} }));
  }
  appendFileSync(folder + '/order', ')');
  console.log(JSON.stringify({ runId: batch_id, status: 'ok' }));
`;

/**
 * What the scripted agent writes down at the start of a run, before it may be held or broken.
 * `environment` is all that the agent's process was given, so a test can see which variables the
 * Bridge let through.
 */
interface Run {
  batch_id: string;
  message: string;
  sessionId: string;
  environment: Record<string, string>;
}

/** An account as the desktop leaves it to the Bridge, with a scripted agent whose conversations made pull requests. */
export function deliveringAccount(
  changes: Partial<BridgeConfiguration> = {},
  { publicKey, privateKey } = createDeviceIdentity(),
) {
  const folder = temporaryFolder();
  const file = join(folder, 'bridge.json');
  // The Bridge's other files hang on this name: receipts lie in
  // `bridge.json.state.reply-receipts`, the journal in `bridge.json.state.history`.
  const statePath = `${file}.state`;
  const agent = join(folder, 'agent');
  mkdirSync(join(agent, 'runs'), { recursive: true });
  writeFileSync(join(agent, 'agent.mjs'), agentProgram);
  const status = { gateway: { port: 1 }, rpc: { ok: true, url: 'ws://127.0.0.1:1' } };
  writeFileSync(join(agent, 'status.json'), JSON.stringify(status));
  // The third argument decides: `--json` prints the status, `sessions.list` the conversations, and
  // `agent` starts a run. The run gets its folder and the receipts' folder ahead of the original
  // arguments, among which it looks for `--params`.
  const openclaw_bin = executable(
    join(agent, 'openclaw'),
    `case "$3" in
      --json) cat '${agent}/status.json' ;;
      sessions.list) cat '${agent}/sessions.json' ;;
      agent) exec '${process.execPath}' '${agent}/agent.mjs' '${agent}' '${statePath}.reply-receipts' "$@" ;;
    esac`,
  );
  // The public key belongs to the private key with which `bind` signs, so the two must come from
  // one pair. `changes` come last and win over everything above them.
  const configuration: BridgeConfiguration = {
    ...{ url: 'http://127.0.0.1:9', token_env: 'TAVIRN_API_KEY', device_id: 'd'.repeat(32), space_id: 'space' },
    ...{ handoff_version: 2, origin_service: 'tavirn-local', route_public_key: publicKey.x!, dispatch_version: 0 },
    ...{ openclaw_bin, openclaw_paused: false, runtime_ids: ['openclaw', 'claude-code'], runtime_connection_hosts: {} },
    ...{ runtime_node: process.execPath, runtime_helper: '', runtime_manifests: {} },
    ...{ poll_seconds: 30, timeout_seconds: 3600, push_enabled: false, push_required: false, origin_push: false },
    ...{ received_ack: false, local_review: false, feishu_references: false, artifact_bindings: true },
    ...{ notion_database_references: false, gitee_references: false, gitlab_references: false },
    ...{ google_docs_feedback: false, batch2_events: false, notion_references: false, lark_references: false },
    ...changes,
  };
  // Changes the shared `configuration` object as well as the file, so `bind` sees the new values
  // too. `partition` and `inbox` are worked out once below: a later change of url, space or device
  // doesn't move them.
  const configure = (further: Partial<BridgeConfiguration> = {}) =>
    writeFileSync(file, JSON.stringify(Object.assign(configuration, further)));
  configure();
  const { url: baseURL, space_id: spaceId, device_id: deviceId } = configuration;
  const partition = historyPartition({ baseURL, spaceId, deviceId });
  const inbox = signalDatabaseFile(folder, partition);

  // Handed out as it is, so a test may alter the list; the agent reports the alteration only after
  // `saveConversations`.
  const conversations: { sessionId: string; key: string }[] = [];
  const saveConversations = () =>
    writeFileSync(
      join(agent, 'sessions.json'),
      JSON.stringify({ sessions: conversations, count: conversations.length }),
    );
  // Written while still empty, since the script's `sessions.list` prints this file and would fail
  // without it.
  saveConversations();

  return {
    ...{ folder, file, statePath, partition, inbox, configuration, configure, conversations, saveConversations },

    /** A pull request that a conversation of its own made. */
    bind(number: number, { work_context, object }: Partial<Pick<ArtifactBinding, 'work_context' | 'object'>> = {}) {
      const identity = object ?? artifactIdentity('github', 'pull_request', number);
      // The signed claims and the stored binding must carry the same id, and `receive` ties
      // comments to the binding by it.
      const id = hex(number);
      // What the signature covers: service, space, device, object and id. Title, url, conversation
      // and `work_context` are outside it.
      const claims = {
        ...{ v: 1, purpose: 'artifact-binding', service: configuration.origin_service, space: configuration.space_id },
        ...{ device: configuration.device_id, object: identity.externalId, binding_id: id },
      };
      const binding: ArtifactBinding = {
        object: { ...identity, title: `Plan ${number}`, url: `https://github.com/acme/app/pull/${number}` },
        ...{ device_id: configuration.device_id, session_id: `session-${number}`, agent_id: 'main', work_context },
        origin: { binding_version: 1, id, status: 'verified', proof: signDevice(claims, privateKey) },
      };
      saveArtifactBinding(statePath, binding);
      // Makes the agent know the conversation that the binding names. For `bind(7)` that is
      // `session-7` under the key `agent:main:7`, with the pull request titled "Plan 7".
      conversations.push({ sessionId: binding.session_id, key: `agent:main:${number}` });
      saveConversations();
      return binding;
    },

    /** Saves comments as the desktop does when they come from the service. */
    receive(binding: ArtifactBinding, ...ids: number[]): void {
      // One number names the whole comment: 3 gives the body "Comment 3", the `comment_id` 3 and
      // the event `comment-3`.
      const items = ids.map((id) => {
        const event = { type: 'github_pr_event', event_type: 'issue_comment', action: 'created', actor: 'Ana' };
        const github_message = JSON.stringify({ ...event, body: `Comment ${id}`, comment_id: id });
        return githubComment(id, { object: binding.object, github_message, source_event_id: `comment-${id}` });
      });
      // Goes straight into the inbox file with no service involved, each comment under the id of
      // this binding.
      captureGithubSignals(inbox, items, () => binding.origin.id);
    },

    pendingInInbox(): number {
      // Opened for this one count and closed again, so that no connection of the test stays on a
      // file the Bridge uses.
      const db = openDomainFile(inbox);
      const count = `SELECT COUNT(*) FROM consumer_delivery WHERE status = 'pending'`;
      // `pluck` gives the bare number in place of a row, and COUNT yields a row even for an empty
      // table, hence the `!`.
      const pending = db.prepare<[], number>(count).pluck().get()!;
      db.close();
      return pending;
    },

    /** What the agent was told, run by run. */
    runs(): Run[] {
      // Names begin with the time in milliseconds, so sorting them gives the order in which runs
      // began; within one millisecond the process number decides.
      const names = readdirSync(join(agent, 'runs')).sort();
      return names.map((name) => JSON.parse(readFileSync(join(agent, 'runs', name), 'utf8')) as Run);
    },
    /** "()()" when one began after the other had ended. */
    order: () => (existsSync(join(agent, 'order')) ? readFileSync(join(agent, 'order'), 'utf8') : ''),
    /** While it holds, runs don't end; silent, they leave their receipt open; broken, they fail; closed, none begins. */
    set(mode: 'hold' | 'silent' | 'broken' | 'closed', on: boolean): void {
      // The file's presence is the whole switch. A run looks for `closed`, `broken` and `silent`
      // once each on its way, but for `hold` every 20 ms, so lifting that one frees runs already
      // waiting. A broken run still leaves its message and a "(" without its ")"; a closed one
      // leaves neither.
      if (on) writeFileSync(join(agent, mode), '');
      else rmSync(join(agent, mode), { force: true });
    },

    /** The journal's latest word on each task. */
    history(): Record<string, Record<string, unknown> | undefined> {
      const journal = `${statePath}.history/${partition}`;
      // Before the first entry there is no folder, which counts as an empty history.
      const names = existsSync(journal) ? readdirSync(journal).filter((name) => name.endsWith('.json')) : [];
      const tasks = names.map((name) => JSON.parse(readFileSync(join(journal, name), 'utf8')) as ReceivedTask);
      return Object.fromEntries(tasks.map(({ id, result }) => [id, result]));
    },

    /** Starts the built program as the desktop does. */
    launch(environment: NodeJS.ProcessEnv = {}, binary = bridge) {
      const lines: ReceiverRecord[] = [];
      const problems: string[] = [];
      // Later entries win: the test process's variables, then the key under the name that
      // `token_env` gives, then what the caller passes.
      const env = { ...process.env, TAVIRN_API_KEY: 'key-that-stays-here', ...environment };
      const host = createReceiverProcessHost({ binary: () => binary, environment: () => env, now: Date.now });
      // Set at once, as a promise runs its function while it is being made, so `exit` below finds
      // it.
      let end!: (value: { code: number | null; signal: string | null }) => void;
      const ended = new Promise<{ code: number | null; signal: string | null }>((done) => (end = done));
      const running = host.launch(file, {
        record: (record) => void lines.push(record),
        diagnostic: (message) => void problems.push(message),
        error: (error) => void problems.push(error.message),
        exit: (code, signal) => end({ code, signal }),
      });
      onTestFinished(async () => {
        // Lifted before draining, since a held run loops for as long as the file exists. `this` is
        // the account, so `launch` has to be called as its method.
        this.set('hold', false);
        await running.drain();
      });
      /** Asks it to finish, and resolves once it has heard. */
      async function askToFinish() {
        // Not awaited, so the test can go on while runs are still under way.
        void running.drain();
        // With the first answer the signal may still be on its way.
        for (let answers = 0; answers < 2; answers++) await running.confirmResolution('none', 'ack').catch(() => {});
      }
      return { ...running, askToFinish, lines, problems, ended };
    },
  };
}

/** The same, known to a running service, which dispatches to it. */
export async function servedAccount(
  service: LocalService,
  changes: Partial<BridgeConfiguration> = {},
  device?: Awaited<ReturnType<typeof knownDevice>>,
) {
  // A caller that needs the device for more than this account passes its own; otherwise a new one
  // is made known to the service.
  const { key, caps, send, identity } = device ?? (await knownDevice(service));
  // Address, space and origin service come from the running service, and dispatch and push are
  // switched on, unlike in a plain account. `changes` still win over these.
  const offered = {
    url: service.address,
    device_id: identity.device,
    space_id: caps.spaceId,
    origin_service: String(caps.originService),
    dispatch_version: 1,
    push_enabled: true,
  };
  const account = deliveringAccount({ ...offered, ...changes }, identity);
  return {
    ...account,
    // Takes the binary first, the other way round from the plain account's `launch`, and puts in
    // the key that the service knows.
    launch: (binary?: string, environment: NodeJS.ProcessEnv = {}) =>
      account.launch({ TAVIRN_API_KEY: key, ...environment }, binary),
    async bindAt(number: number): Promise<ArtifactBinding & { url: string }> {
      const url = `https://github.com/acme/app/pull/${number}`;
      // The service has to name the object first: its identity goes into the signature that `bind`
      // makes, and the signed binding is then registered with the service.
      const { object } = await send('/api/v1/artifact-bindings/resolve', { url, purpose: 'bind' });
      const binding = account.bind(number, { object });
      await send('/api/v1/artifact-bindings/bind', bindingRequest(binding));
      return { ...binding, url };
    },
  };
}

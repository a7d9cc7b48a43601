import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { createOpenClaw, type OpenClaw } from '../service/agents/openclaw/index.js';
import { startService, type LocalService } from '../service/server.js';
import { driveWindow, type DrivenWindow } from '../test/support/web-driver.js';
import { memoryOf, workOf } from './processes.js';
import { judge, judgeFigure, median, timed, type Figure } from './measure.js';

/** So long the Bridge waits for more remarks before it tells the agent. */
const gathering = 3000;
/** A thousand comments on twenty pull requests, which four conversations made. */
const backlog = { conversations: 4, artifacts: 5, comments: 50 };
const idleSeconds = 120;

const execute = promisify(execFile);
const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);

/** `npm run bench -- delivery [rounds]`: a comment's way to its agent, and what it costs to wait for one. */
export async function run([rounds = '7']: string[]): Promise<boolean> {
  const folder = await mkdtemp(join(tmpdir(), 'tavirn-bench-'));
  const service = await startService();
  const home = join(folder, 'agents');
  const openclaw = await createOpenClaw({ home, program: 'dist/openclaw.js', service: service.address });
  await openclaw.start();
  const environment = {
    ...process.env,
    ...{ TAVIRN_DESKTOP_DEV: '1', TAVIRN_INTERNAL_CONFIGURATION: '1', TAVIRN_OFFICIAL_URL: service.address },
    ...{ TAVIRN_DESKTOP_TEST_DATA: join(folder, 'data'), TAVIRN_AGENT_HOME: home },
    TAVIRN_AGENT_PATH: `${openclaw.bin}:/usr/bin:/bin`,
  };
  const bare = await driveWindow([process.execPath, 'bench/shell/bare.mjs', 'awake'], environment);
  const application = await driveWindow([process.execPath, 'dist/main.js'], environment);
  try {
    const ask = (request: string, ...values: unknown[]) =>
      application.run('return tavirn[arguments[0]](...arguments[1])', request, values);
    while ((await ask('startupStatus')) !== 'ready') await pause(50);
    // With a platform on it the home page shows its moving thread.
    service.control.connect({ platform: 'github' });
    await ask('connect', service.address, service.control.newKey());
    await ask('agentIntegration', { action: 'install' });
    const chats = await makePullRequests(openclaw);
    await ask('start');

    const one = await measureComment(service, openclaw, chats, Number(rounds));
    const idle = await measureIdle(application, bare);
    await ask('stop');
    const many = await measureBacklog(service, openclaw, chats, () => ask('start'));
    return [judge(one), judge(many), ...idle.map(judgeFigure)].every(Boolean);
  } finally {
    await Promise.all([application.stop(), bare.stop(), openclaw.stop()]);
    await service.stop();
    await rm(folder, { recursive: true, force: true });
  }
}

interface Chat {
  id: string;
  urls: string[];
}

async function makePullRequests(openclaw: OpenClaw): Promise<Chat[]> {
  const chats = numbers(backlog.conversations).map(async (chat) => {
    const id = await openclaw.open({ name: `garden-${chat}` });
    const first = chat * backlog.artifacts + 1;
    const urls = numbers(backlog.artifacts).map((number) => `https://github.com/ann/garden/pull/${first + number}`);
    for (const url of urls) await openclaw.say(id, `Look after ${url}`);
    return { id, urls };
  });
  return Promise.all(chats);
}

function comment(control: LocalService['control'], url: string, text: string): void {
  const { unheard } = control.comment({ url, text }) as { unheard?: string };
  if (unheard) throw new Error(`Nobody hears of comments on ${url}: ${unheard}`);
}

/** Without Tavirn: a command of OpenClaw. */
const tell = (openclaw: OpenClaw, sessionId: string, message: string) => {
  const params = JSON.stringify({ sessionId, message, deliver: false });
  return execute(openclaw.launcher, ['gateway', 'call', 'agent', '--params', params, '--expect-final', '--json']);
};

/** Resolves when the agents have been told so many remarks with this word. */
async function told(openclaw: OpenClaw, chats: readonly Chat[], word: string, times = 1): Promise<void> {
  const count = ({ id }: Chat) =>
    readFileSync(join(openclaw.state, 'conversations', `${id}.json`), 'utf8').split(word).length - 1;
  while (chats.reduce((sum, chat) => sum + count(chat), 0) < times) {
    // The service lives in this process, too.
    await pause(times === 1 ? 10 : 250);
  }
}

async function measureComment({ control }: LocalService, openclaw: OpenClaw, chats: Chat[], rounds: number) {
  const [chat] = chats as [Chat];
  const starts: number[] = [];
  const ways: number[] = [];
  for (const round of numbers(rounds)) {
    const direct = tell(openclaw, chat.id, `direct-${round}`);
    starts.push(await timed(() => told(openclaw, [chat], `direct-${round}`)));
    await direct;
    comment(control, chat.urls[0]!, `comment-${round}.`);
    ways.push(await timed(() => told(openclaw, [chat], `comment-${round}.`)));
    // Until the agent's answer has come back as feedback, too.
    await pause(2 * gathering);
  }
  const ownStart = median(starts);
  return { name: 'Comment to prompt', own: ways.map((way) => way - ownStart), floor: [gathering], ratio: 1.5 };
}

async function measureBacklog(
  { control }: LocalService,
  openclaw: OpenClaw,
  chats: Chat[],
  receive: () => Promise<unknown>,
) {
  // Only the road counts here, not what agents do.
  const complete = { tool: 'tavirn_reply', input: { action: 'complete', batch_id: '{batch_id}' } };
  await openclaw.setScript([{ when: 'batch_id: ', steps: [complete] }]);
  const floor = await timed(() =>
    Promise.all(
      chats.map(async ({ id, urls }) => {
        for (const url of urls) await tell(openclaw, id, `Many remarks on ${url}`);
      }),
    ),
  );
  for (const url of chats.flatMap(({ urls }) => urls)) {
    for (const _ of numbers(backlog.comments)) comment(control, url, 'waiting-for-you');
  }
  const count = backlog.conversations * backlog.artifacts * backlog.comments;
  const own = await timed(async () => {
    await receive();
    await told(openclaw, chats, 'waiting-for-you', count);
  });
  return { name: `${count} waiting comments`, own: [own], floor: [floor + gathering], ratio: 2 };
}

/** The application in its open window beside a bare one that wakes up and asks as often, for the same time. */
async function measureIdle(...windows: [DrivenWindow, DrivenWindow]): Promise<Figure[]> {
  await windows[1].run('setInterval(() => tavirn.startupStatus(), 5000)');
  // What only decorates rests when nobody has touched the window for a while.
  const moves = `return document.getAnimations().some(({ playState }) => playState === 'running')`;
  while (await windows[0].run(moves)) await pause(1000);
  // The last comment's records and the garbage of its delivery are still being put away.
  await pause(20_000);
  const ids = windows.map((window) => window.processes()[0]!.id);
  const before = ids.map(workOf);
  await pause(idleSeconds * 1000);
  const [load, bareLoad] = ids.map((id, index) => (workOf(id) - before[index]!) / idleSeconds / 10);
  const [memory, bareMemory] = ids.map(memoryOf);
  return [
    { name: 'Load while nothing happens', value: load!, floor: bareLoad!, ratio: 2.5, unit: '% of a core' },
    { name: 'Memory of all processes', value: memory!, floor: bareMemory!, goal: 350, unit: 'MB' },
  ];
}

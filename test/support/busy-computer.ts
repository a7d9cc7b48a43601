import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EventList, StoredEvent } from '../../app/lib/contracts/artifacts/event-views.js';
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import type { ReviewFeedback, ReviewFeedbackPage, RoundInvitation } from '../../app/lib/contracts/sources/reviews.js';
import { expect, onTestFinished } from 'vitest';
import { atomicJSON } from '../../app/lib/host/files.js';
import { startService } from '../../service/server.js';
import { installClaude, startOpenClaw } from './agents/agents.js';
import { agentsIn } from './agents/application.js';
import { hurriedClock } from './hurried-clock.js';
import { openApplication, type OpenApplication, type Place } from './real-application.js';
import { temporaryFolder } from './temporary.js';

const urls = [1, 2, 3, 4].map((number) => `https://github.com/ann/garden/pull/${number}`);

const websites = ['https://garden.example/', 'https://shop.example/'] as const;

/** A computer on which a user has Tavirn and two agents. Each has made two pull requests, and has a website reviewed. */
export async function busyComputer(desktop: NodeJS.ProcessEnv) {
  const state = temporaryFolder();
  let service = await startService({ state });
  onTestFinished(() => service.stop());
  const clock = hurriedClock();
  const home = temporaryFolder();
  const agent = { home, service: service.address };
  const [openclaw, claude] = await Promise.all([startOpenClaw(agent), installClaude(agent)]);
  // Its transcript has only the turns that came to an end.
  const heardByClaude = join(home, 'heard');
  const note = { hooks: [{ type: 'command', command: `printf '%s\\n' "$(cat)" >>'${heardByClaude}'` }] };
  await atomicJSON(claude.files.settings, { permissions: { allow: ['Bash'] }, hooks: { UserPromptSubmit: [note] } });

  const environment = { ...desktop, ...agentsIn(home), ...clock.environment };
  const place: Place = { environment, service: service.address, folder: temporaryFolder() };
  const application = await openApplication(place);
  await application.signIn();
  await application.ask('agentIntegration', { action: 'install' });
  const runtimes = (action: string, input = {}) =>
    application.ask('api', '/api/v1/runtimes', { runtime: 'claude-code', action, ...input });
  const [found] = await runtimes('scan');
  await runtimes('add', { candidateId: found.id });

  const chat = await openclaw.open({ name: 'garden' });
  const terminal = await claude.open();
  for (const url of urls.slice(0, 2)) await openclaw.say(chat, `Look after ${url}`);
  for (const url of urls.slice(2)) await terminal.say(`Look after ${url}`);
  await application.ask('start');
  const pushState = async () => ((await application.ask('status')) as FullStatus).pushState;
  await expect.poll(pushState, { timeout: 30_000 }).toBe('connected');
  // On a busy machine the application may not answer an agent in time. Then people ask again.
  async function invite(say: (text: string) => Promise<{ steps: unknown[] }>, website: string): Promise<string> {
    let step: unknown;
    const ask = async () => (step = (await say(`Please invite people to ${website}`)).steps[0]);
    await expect.poll(ask, { interval: 1000 }).toMatchObject({ answer: { inviteUrl: expect.any(String) } });
    return (step as { answer: RoundInvitation }).answer.inviteUrl;
  }
  const invitations = [
    await invite((text) => openclaw.say(chat, text), websites[0]),
    await invite((text) => terminal.say(text), websites[1]),
  ];
  const newText = () => `Please look at ${randomBytes(8).toString('hex')}.`;
  const remarks: { id: string; text: string }[] = [];

  return {
    ...{ clock, home, openclaw, terminal, place, application, remarks },
    /** Takes the service away, and gives what brings it back. */
    async loseService() {
      await service.stop();
      return async () => void (service = await startService({ state }));
    },
    /** Somebody writes something about each of the pull requests and websites. Gives what is about the former. */
    comment() {
      for (const invitation of invitations) {
        const text = newText();
        remarks.push({ text, ...service.control.remark({ invitation, text, author: 'Ana' }) });
      }
      return urls.map((url) => {
        const text = newText();
        service.control.comment({ url, text, author: 'bob' });
        return text;
      });
    },
    /** What the agents were told, whether or not they came to an end with it. */
    async prompts(): Promise<string[]> {
      const toClaude = existsSync(heardByClaude) ? readFileSync(heardByClaude, 'utf8').split('\n') : [];
      return [...(await openclaw.transcript(chat)).map(({ message }) => message), ...toClaude];
    },
  };
}

type Asking = Pick<OpenApplication, 'ask'>;

export type BusyComputer = Awaited<ReturnType<typeof busyComputer>>;

/** The whole event history, as the window reads it. */
export async function readEvents({ ask }: Asking): Promise<StoredEvent[]> {
  const events: StoredEvent[] = [];
  for (let next: string | null = ''; next !== null;) {
    const page = (await ask('api', `/api/v1/events?limit=50&cursor=${next}`)) as EventList;
    events.push(...(page.items as StoredEvent[]));
    next = page.next;
  }
  return events;
}

/** The same for what people said about websites. */
export async function readRemarks({ ask }: Asking): Promise<ReviewFeedback[]> {
  const { authorizationRevision: authorization_revision } = (await ask('status')) as FullStatus;
  const remarks: ReviewFeedback[] = [];
  for (let cursor: string | null | undefined = ''; cursor !== null && cursor !== undefined;) {
    const query = { action: 'events', authorization_revision, cursor };
    const page = (await ask('browserReviews', query)) as ReviewFeedbackPage;
    remarks.push(...page.items);
    cursor = page.next;
  }
  return remarks;
}

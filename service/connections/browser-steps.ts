import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { connectedPage, expiredPage, refusedPage, stepPage } from '../connect-page.js';
import { deviceOf } from '../devices.js';
import { check, readBody, type Answer, type Call } from '../http.js';
import type { Account, Store } from '../store.js';

/** What somebody has chosen on the pages of one step. */
export type Choices = URLSearchParams;

/** Something that the user does in the browser. */
export interface BrowserFlow {
  /** Such as "GitHub". */
  name: string;
  /** What it sends goes to one computer, which has to prove itself first. */
  perDevice?: boolean;
  /** The next question as HTML fields, until all is known. Without questions, the page asks for a yes only. */
  ask?(account: Account, chosen: Choices): string | undefined;
  /**
   * The user said yes. What wasn't chosen is the first choice: not everybody reads pages. Gives what the desktop learns
   * besides "connected".
   */
  accept(account: Account, chosen: Choices): Record<string, unknown> | void;
}

interface Step {
  flow: BrowserFlow;
  account: Account;
  begun: number;
  outcome: Record<string, unknown> & { status: string };
}

const openFor = 600_000;

/** What begins in the desktop, goes on in the browser, and is asked for afterwards. */
export function createBrowserSteps({ data }: Store) {
  const steps = new Map<string, Step>();

  function checkDevice({ perDevice }: Pick<BrowserFlow, 'perDevice'>, { account, device }: Call) {
    const known = deviceOf(data, account, device);
    check(!perDevice || (known?.publicKey && !known.revoked), 'device_route_required', 403);
  }

  function find(id: unknown): Step | undefined {
    const step = steps.get(String(id));
    const isOver = step?.outcome.status === 'pending' && Date.now() - step.begun > openFor;
    if (isOver) step.outcome = { status: 'expired' };
    return step;
  }

  function accept(step: Step, chosen: Choices): Answer {
    step.outcome = { status: 'connected', ...step.flow.accept(step.account, chosen) };
    return connectedPage();
  }

  return {
    checkDevice,

    /** The handler for the call that begins it. */
    start: (platform: string, flow: BrowserFlow) => (call: Call) => {
      const { presentation } = call.data;
      const shown = /^(en|zh-CN)$/.test(presentation?.locale) && typeof presentation.openApp === 'boolean';
      check(shown, 'invalid_presentation');
      checkDevice(flow, call);
      const id = randomBytes(16).toString('hex');
      steps.set(id, { flow, account: call.account, begun: Date.now(), outcome: { status: 'pending' } });
      return { id, url: `${call.origin}/api/v1/connections/${platform}/begin?id=${id}` };
    },

    operation({ account, data: { id, cancel } }: Call) {
      const step = find(id);
      check(step?.account === account, 'not_found', 404);
      if (cancel === true && step.outcome.status === 'pending') step.outcome = { status: 'expired' };
      return step.outcome;
    },

    /** What the browser sees. Whatever doesn't read pages, such as `curl -L`, says yes at once. */
    async page(request: IncomingMessage, url: URL): Promise<Answer> {
      const isForm = request.method === 'POST';
      // Another page in the browser could send the same form.
      check(!isForm || request.headers.origin === url.origin, 'forbidden', 403);
      const chosen = new URLSearchParams(isForm ? await readBody(request) : undefined);
      const step = find(url.searchParams.get('id'));
      if (step?.outcome.status !== 'pending') return expiredPage();
      if (!isForm && !request.headers.accept?.includes('text/html')) return accept(step, chosen);
      if (chosen.get('decision') === 'deny') {
        step.outcome = { status: 'failed' };
        return refusedPage();
      }
      const question = step.flow.ask?.(step.account, chosen);
      if (question === undefined && isForm) return accept(step, chosen);
      return stepPage(step.flow.name, question ?? '', chosen);
    },
  };
}

export type BrowserSteps = ReturnType<typeof createBrowserSteps>;

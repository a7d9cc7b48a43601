/**
 * What a scripted agent does. The first scenario whose `when` stands in the message, in capitals or not, counts; without
 * one it does nothing.
 */
export interface Scenario {
  when: string;
  steps: (Step | ModelError)[];
}

/** The model fails, and the turn is over. */
interface ModelError {
  modelError: string;
}

export class ModelFailure extends Error {}

/**
 * Texts may hold names in braces, such as "{batch_id}". They stand for what the message says ("batch_id: …", its first
 * address as "url", the first comment's members and its address as "page") and for the members of earlier answers.
 */
export type Step =
  | { tool: string; input: Record<string, unknown> }
  /** Posts it on the platform, the way that the latest "prepare" announced. */
  | { reply: string }
  /** Posts it there without a word to anybody, unless this comment turns out to be the agent's own. */
  | { reply: string; unlessOwn: string };

/** One step as it happened. */
export type TakenStep = Step & ({ answer: unknown } | { error: string });

/** What became of one message. */
export interface Turn {
  message: string;
  /** What hooks and plugins added to it. */
  added: string[];
  steps: TakenStep[];
}

/** What an agent did, for people. */
export const inWords = (steps: readonly TakenStep[]): string =>
  steps.map(stepInWords).join('\n') || 'It had nothing to do.';

function stepInWords(step: TakenStep): string {
  const work = 'tool' in step ? [step.tool, ...Object.values(step.input)].join(' ') : `“${step.reply}”`;
  if ('error' in step) return `${work}: failed, ${step.error}`;
  const { inviteUrl, status = 'done' } = step.answer as { inviteUrl?: string; status?: string };
  return `${work}: ${inviteUrl ?? status}`;
}

export interface PlatformReply {
  url: string;
  text: string;
  kind: string;
  parent_id?: string;
  /** The id of a comment that gets no answer from its own author. */
  unlessOwn?: string;
}

interface Hands {
  callTool(name: string, input: Record<string, unknown>): Promise<unknown>;
  post(reply: PlatformReply): Promise<unknown>;
}

/** Like an agent that gives up at the first step that fails, and tells about it. */
export async function followScript(script: readonly Scenario[], message: string, hands: Hands): Promise<TakenStep[]> {
  const heard = message.toLowerCase();
  const { steps = [] } = script.find(({ when }) => heard.includes(when.toLowerCase())) ?? {};
  const values = valuesIn(message);
  const taken: TakenStep[] = [];
  let prepared: Record<string, unknown> = {};

  async function take(step: Step): Promise<unknown> {
    if ('tool' in step) {
      if (step.input.action === 'prepare') prepared = step.input;
      return hands.callTool(step.tool, step.input);
    }
    const url = String(values.url);
    if ('unlessOwn' in step) {
      const { reply: text, unlessOwn } = step;
      return hands.post({ url, text, kind: 'document_reply', parent_id: unlessOwn, unlessOwn });
    }
    if (values.can_send !== true) throw new Error('this reply may not be sent');
    const { kind, parent_id } = prepared as { kind: string; parent_id?: string };
    return hands.post({ url, text: step.reply, kind, parent_id });
  }

  for (const planned of steps) {
    if ('modelError' in planned) throw new ModelFailure(planned.modelError);
    let step = planned;
    try {
      step = filled(planned, values);
      const answer = await take(step);
      taken.push({ ...step, answer });
      Object.assign(values, answer);
    } catch (error) {
      taken.push({ ...step, error: (error as Error).message });
      break;
    }
  }
  return taken;
}

/** Posts on the platforms for which the local service stands. */
export async function postThrough(service: string, reply: PlatformReply): Promise<unknown> {
  const answer = await fetch(new URL('/control/reply', service), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(reply),
  });
  if (!answer.ok) throw new Error(`the platform answered ${answer.status}`);
  return answer.json();
}

/** Feedback stands as JSON between two lines; what people wrote there gives no other values. */
function valuesIn(message: string): Record<string, unknown> {
  const [, feedback = '[]'] = /^---\n(.*)\n---$/ms.exec(message) ?? [];
  const rest = message.replace(feedback, '');
  const [url = ''] = /https?:\/\/[^\s,，<>"]+/.exec(rest) ?? [];
  const named = [...rest.matchAll(/(\w+): ([\w-]+)/g)].map(([, name, value]) => [name, value]);
  const first = firstOf(feedback);
  return { ...first, page: first.url, ...Object.fromEntries(named), url: url.replace(/[.;:)]+$/, '') };
}

function firstOf(list: string): Record<string, unknown> {
  try {
    return (JSON.parse(list) as Record<string, unknown>[])[0] ?? {};
  } catch {
    return {};
  }
}

function filled<Value>(value: Value, values: Record<string, unknown>): Value {
  const text = JSON.stringify(value).replace(/\{(\w+)\}/g, (_, name: string) => {
    const known = values[name];
    if (typeof known !== 'string' && typeof known !== 'number') throw new Error(`nothing is known of ${name}`);
    return JSON.stringify(String(known)).slice(1, -1);
  });
  return JSON.parse(text) as Value;
}

const thanks = 'Thank you. I have looked at it and changed what you asked for.';

const answering = (reply: { kind: string; parent_id?: string }): Step[] => {
  const batch = { batch_id: '{batch_id}' };
  const ids = { operation_id: '{operation_id}', native_id: '{native_id}' };
  return [
    { tool: 'tavirn_reply', input: { action: 'prepare', ...batch, operation_key: 'answer', ...reply } },
    { reply: thanks },
    { tool: 'tavirn_reply', input: { action: 'confirm', ...batch, operation_key: 'answer', ...ids } },
    { tool: 'tavirn_reply', input: { action: 'complete', ...batch } },
  ];
};

/** As feedback says where it stands. Whiteboards have no address. */
const inDocuments = ['"url":"https://acme.feishu.cn/', '"url":"https://acme.larksuite.com/', '"url":""'];
const onReview = (input: Record<string, string>): Step => ({
  tool: 'tavirn_reply',
  input: { batch_id: '{batch_id}', ...input },
});
const reviewed = onReview({
  action: 'review_result',
  status: 'completed',
  summary: 'Thank you. I have changed what you asked for, and looked at the page again.',
  verified_url: '{page}',
});

/** For somebody who tries the application: what is named in a chat gets bound, and feedback an answer. */
export const obligingAgent: Scenario[] = [
  { when: 'tavirn_reply review_image', steps: [onReview({ action: 'review_image' }), reviewed] },
  { when: 'tavirn_reply review_result', steps: [reviewed] },
  {
    when: 'post your answers directly',
    steps: [{ reply: thanks, unlessOwn: '{comment_id}' }],
  },
  { when: '"url":"https://gitee.com/', steps: answering({ kind: 'issue_comment' }) },
  { when: '"discussion_id":"', steps: answering({ kind: 'document_reply', parent_id: '{discussion_id}' }) },
  ...inDocuments.map((when) => ({ when, steps: answering({ kind: 'document_reply', parent_id: '{comment_id}' }) })),
  { when: 'batch_id: ', steps: answering({ kind: 'issue_comment' }) },
  {
    when: 'check_connection',
    steps: [{ tool: 'tavirn_origin', input: { action: 'check_connection', request_id: '{request_id}' } }],
  },
  { when: 'invite', steps: [{ tool: 'tavirn_origin', input: { action: 'review', url: '{url}' } }] },
  { when: '://', steps: [{ tool: 'tavirn_origin', input: { action: 'bind', url: '{url}' } }] },
];

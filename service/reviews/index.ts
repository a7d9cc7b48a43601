import type { IncomingMessage } from 'node:http';
import { Failure } from '../../app/lib/contracts/failure.js';
import { sha256 } from '../../app/lib/domain/facts.js';
import { check, readBytes, refuse, type Answer, type Routes } from '../http.js';
import type { Push } from '../push.js';
import type { Account, Store } from '../store.js';
import { reviewDeliveryRoutes } from './delivery-api.js';
import { listRoutes } from './lists.js';
import { endedPage, installPage, joinPage, remarkPage, resultsPage, unknownPage } from './pages.js';
import { createPictures, largestPicture } from './pictures.js';
import { roundRoutes } from './rounds-api.js';
import { invitedTo, leaveRemark, roundsOf, type Remark, type ReviewRound, type WrittenRemark } from './rounds.js';

export type Reviews = ReturnType<typeof createReviews>;

/** Websites that people review: what the application asks, and what the reviewers see. */
export function createReviews(store: Store, push: Push) {
  const { data } = store;
  const pictures = createPictures(store.folder);

  function leave(account: Account, round: ReviewRound, written: WrittenRemark, earlier?: string): Remark {
    const remark = leaveRemark(round, written, earlier);
    account.usage.events += 1;
    push.send(account, { type: 'reviews_changed' }, round.device);
    return remark;
  }

  async function join(request: IncomingMessage, { searchParams }: URL): Promise<Answer> {
    const invitation = searchParams.get('invite') ?? '';
    const invited = invitedTo(data, invitation);
    if (!invited) return unknownPage();
    const { account, round, open } = invited;
    const remark = round.remarks.find(({ id }) => id === searchParams.get('remark'));
    if (remark) return remarkPage(round, remark, pictures, open ? invitation : '');
    if (!open) return endedPage(round);
    if (request.method !== 'POST') return joinPage(round, invitation);

    const form = await readForm(request);
    // Browsers send each line break as two characters.
    const texts = [...form].flatMap(([name, value]) =>
      typeof value === 'string' ? [[name, value.replaceAll('\r\n', '\n')]] : [],
    );
    const written = { ...(Object.fromEntries(texts) as WrittenRemark), form: nameOf(form) };
    try {
      written.picture = await attached(form.get('picture'));
      const known = written.form && round.remarks.find((one) => one.form === written.form);
      const { id } = known || leave(account, round, written);
      const location = `/collaborate/join?${new URLSearchParams({ invite: invitation, remark: id })}`;
      return { status: 303, headers: { location, 'cache-control': 'no-store' }, body: '' };
    } catch (error) {
      if (error instanceof Failure) return joinPage(round, invitation, written, error.message);
      throw error;
    }
  }

  /** An empty file field sends a file without a name. */
  async function attached(file: FormDataEntryValue | null): Promise<string | undefined> {
    if (!(file instanceof File) || !file.size) return undefined;
    const name = await pictures.keep(file.type, Buffer.from(await file.arrayBuffer()));
    check(name, 'picture_unsuitable');
    return name;
  }

  return {
    routes: { ...roundRoutes(store, pictures), ...listRoutes(), ...reviewDeliveryRoutes() } satisfies Routes,
    sites: pictures.sites,

    /** With the id of an earlier remark its author changes that. */
    remark({ invitation, feedback, ...written }: WrittenRemark & { invitation: string; feedback?: string }) {
      const token = URL.canParse(invitation) ? new URL(invitation).searchParams.get('invite') : '';
      const invited = invitedTo(data, token ?? '');
      check(invited, 'invitation_not_found', 404);
      check(invited.open, 'invitation_ended', 410);
      return { id: leave(invited.account, invited.round, written, feedback).id };
    },

    /** Whatever lies below /collaborate. */
    async page(request: IncomingMessage, url: URL): Promise<Answer> {
      const name = url.pathname.slice('/collaborate/'.length);
      if (name === 'join') return join(request, url);
      if (name === 'install') return installPage();
      const round = data.accounts.flatMap(roundsOf).find(({ id }) => id === name);
      return round ? resultsPage(round, pictures) : unknownPage();
    },
  };
}

/** The same for one that is sent twice, as by a double click, and another once something in it was changed. */
const nameOf = (form: FormData) =>
  form.has('form')
    ? sha256(JSON.stringify([...form.values()].map((value) => (value instanceof File ? value.size : value))))
    : undefined;

/** Also with a picture that is much too large: only then can it be said. */
async function readForm(request: IncomingMessage): Promise<FormData> {
  const body = await readBytes(request, 64 * largestPicture);
  const headers = { 'content-type': request.headers['content-type'] ?? '' };
  return new Response(new Uint8Array(body), { headers }).formData().catch(() => {
    throw refuse(400, 'invalid_form');
  });
}

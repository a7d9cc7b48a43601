/*
 * Plays the website reviews: a list of 24 rounds, their members and one list of remarks that all
 * rounds share. Requests read or change copies that belong to one call of `scriptedReviews`, while
 * the generated fixtures stay as they are for the next. Lists go out in pages whose cursor is an
 * offset written as text. A new account starts without rounds, so requests about a single round
 * have nothing to find there.
 */
import type {
  ReviewInput,
  Round,
  RoundFeedback,
  RoundMember,
  RoundSummary,
} from '../../../../app/lib/contracts/sources/reviews.js';
import { reviews } from './account-data.js';

/**
 * Fixed, so that the ages of rounds and remarks relative to each other do not depend on when the
 * page is opened.
 */
const now = Date.UTC(2026, 2, 5, 10, 42);
const minute = 60_000;
/**
 * Gives 48 hex digits: index 10 ends in `a` after 47 zeros.
 */
export const roundID = (index: number) => index.toString(16).padStart(48, '0');

const titles = ['Pricing page, second round', 'garden.example', 'Checkout on small phones', 'Onboarding texts'];
const states = ['active', 'active', 'closed', 'draft'] as const;

/**
 * Titles and states both repeat every four rows, so a title always has the same state. That makes
 * 12 active, 6 closed and 6 draft rounds. The first round's count of 23 equals the number of
 * remarks below; the others run from 0 to 8.
 */
const rounds: RoundSummary[] = Array.from({ length: 24 }, (_, index) => ({
  id: roundID(index + 1),
  title: titles[index % titles.length]!,
  startUrl: index % 3 ? 'https://garden.example/' : 'https://garden.example/pricing',
  participantCount: 1 + (index % 4),
  messageCount: index ? index % 9 : 23,
  recentAt: now - index * 97 * minute,
  state: states[index % states.length]!,
}));

/**
 * One member is revoked, so a list of members has both kinds to show.
 */
const members: RoundMember[] = [
  { userId: 'ana', displayName: 'Ana Duarte' },
  { userId: 'jo', displayName: 'Jo Park' },
  { userId: 'lin', displayName: 'Lin Wei' },
  { userId: 'max', displayName: 'Max', revoked: true },
];

const capture = { kind: 'text', quote: 'Refunds arrive within a few days.', url: 'https://garden.example/pricing' };
/**
 * The three newest remarks, each in a different situation: answered with a picture, delivered, and
 * blocked. They are laid over the generated ones by index, and the other 20 are plain text that
 * was received. The reply, 18 minutes back, follows its remark at 25 minutes back.
 */
const first: Partial<RoundFeedback>[] = [
  {
    actorId: 'ana',
    description: 'Can we say how many days? Support gets this question twice a day.',
    capture,
    attachmentId: 'picture',
    reply: {
      text: 'It now says “within five working days”. The same sentence stands on the checkout page.',
      createdAt: now - 18 * minute,
    },
  },
  {
    actorId: 'jo',
    description: 'The yearly price jumps to the next line on my phone.',
    capture: { kind: 'region' },
    deliveredAt: now,
  },
  {
    actorId: 'lin',
    description: 'Which plan do most people take? I’d put it first.',
    capture: { kind: 'page' },
    status: 'blocked',
  },
];

/** Newest first. */
const feedback: RoundFeedback[] = Array.from({ length: 23 }, (_, index) => ({
  id: `remark-${23 - index}`,
  createdAt: now - (25 + index * 25) * minute,
  ...(first[index] ?? { actorId: 'lin', description: `Remark ${23 - index}`, receivedAt: now }),
}));

/** A picture of one colour. */
const picture =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mO89/XHfwAJjAPn7mmzGQAAAABJRU5ErkJggg==';

/**
 * A missing cursor starts at 0. With 23 remarks and a size of 20, the first page has the cursor
 * `20` and the second holds three items and null.
 */
function page<Item>(items: readonly Item[], cursor: string | undefined, size: number) {
  const start = Number(cursor ?? 0);
  return {
    items: items.slice(start, start + size),
    nextCursor: start + size < items.length ? `${start + size}` : null,
  };
}

/** The website reviews of the scripted account. */
export function scriptedReviews(isNew: boolean) {
  // Each round is copied because `set` writes into it; without that, closing or renaming would
  // leak into the next scripted account.
  const all = isNew ? [] : rounds.map((round) => ({ ...round }));
  // Needs no copy, since `say` builds a new array and leaves the shared one alone.
  let remarks = feedback;
  let enabled = true;

  // The id must be one of this account's rounds. Only title, address and state come from the
  // round; sites, inviter and creation time are the same for all.
  const overview = (id: string): Round => {
    const { title, startUrl, state } = all.find((round) => round.id === id)!;
    const sites = ['garden.example/pricing', 'https://garden.example', 'localhost:3000'];
    return {
      id,
      title,
      startUrl,
      state,
      sites,
      inviterName: 'Mara Lindqvist',
      createdAt: now - 18 * 60 * minute,
      runtime: 'codex',
    };
  };
  // Changes the round in place, so the next summary and overview both show it. Like `overview`, it
  // expects a known id.
  const set = (id: string, patch: Partial<RoundSummary>) =>
    void Object.assign(
      all.find((one) => one.id === id)!,
      patch,
    );

  function answer(input: ReviewInput): unknown {
    switch (input.action) {
      case 'settings':
        return { enabled };
      case 'configure':
        enabled = input.enabled;
        return { enabled };
      case 'summaries': {
        // Counts cover all rounds and ignore the search and status: 24 in total and 12 active at
        // the start.
        if (input.countsOnly)
          return { total: all.length, active: all.filter(({ state }) => state === 'active').length };
        const { search = '', status, cursor } = input;
        // The search looks at titles only and minds upper and lower case; an empty one matches
        // every title.
        const found = all.filter((round) => (!status || round.state === status) && round.title.includes(search));
        return page(found, cursor, 20);
      }
      case 'overview':
        return overview(input.round);
      case 'members':
        return members;
      case 'feedback':
        // The round in the input plays no part, so each round shows the same remarks.
        return page(remarks, input.cursor, 20);
      case 'feedback-item':
        return remarks.find(({ id }) => id === input.feedback);
      case 'feedback-image':
        return { data: picture };
      case 'invite':
        return { inviteUrl: `https://tavirn.example/join/${input.round}` };
      case 'close':
        set(input.round, { state: 'closed' });
        return { ok: true };
      case 'reopen':
        set(input.round, { state: 'active' });
        // Read after the change, so the returned round is already active.
        return overview(input.round);
      case 'edit':
        set(input.round, { title: input.title });
        return { ok: true };
      case 'create':
        // Index 99 lies beyond the 24 generated rounds, so the id clashes with none of them. The
        // list itself does not grow.
        return { roundId: roundID(99), inviteUrl: 'https://tavirn.example/join/new', resultsUrl: '' };
      default:
        return { items: isNew ? [] : reviews, total: isNew ? 0 : reviews.length, next: null };
    }
  }

  return {
    answer,
    /** Somebody says something new. */
    say(id: string, description: string) {
      // Put in front with the fixed present as its time, which keeps the list newest first. The
      // caller has to choose an id that is not taken yet.
      remarks = [{ id, createdAt: now, actorId: 'jo', description }, ...remarks];
    },
  };
}

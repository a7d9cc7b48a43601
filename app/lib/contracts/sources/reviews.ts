import type { ListedReview } from '../artifacts/relationship-views.js';

/*
 * Website reviews, which the window calls collaborations. A round has one conversation that asked for it, websites, and
 * people who leave feedback on their pages. Times are Unix milliseconds.
 */

/** "missing": the service no longer knows it. */
export type RoundState = 'draft' | 'active' | 'paused' | 'closed' | 'missing';

export interface RoundSummary {
  id: string;
  title: string;
  startUrl: string;
  participantCount: number;
  messageCount: number;
  recentAt: number;
  state: Exclude<RoundState, 'missing'>;
}

export interface Round {
  id: string;
  state: RoundState;
  title?: string;
  startUrl?: string;
  /** As they were typed. */
  sites?: string[];
  inviterName?: string;
  createdAt?: number;
  runtime?: string;
}

export interface RoundMember {
  userId: string;
  displayName: string;
  revoked?: boolean;
}

/** What was selected on the page. */
export interface PageCapture {
  quote?: string;
  url?: string;
  kind?: string;
}

/** Feedback of a round. Which members there are tells how far it has come. */
export interface RoundFeedback {
  id: string;
  createdAt: number;
  author?: { name?: string };
  actorId?: string;
  description?: string;
  capture?: PageCapture;
  /** It has a picture. */
  attachmentId?: string;
  receivedAt?: number;
  deliveredAt?: number;
  status?: string;
  reply?: { text: string; createdAt: number };
  withdrawn?: boolean;
}

/** Feedback among that of all rounds. */
export interface ReviewFeedback {
  id: string;
  roundId: string;
  createdAt: number;
  updatedAt: number;
  outcome?: string;
  withdrawn?: boolean;
  collaborationTitle?: string;
  captureKind?: string;
  capture?: { kind?: string };
}

export interface ReviewFeedbackPage {
  items: ReviewFeedback[];
  total: number;
  next?: string | null;
}

export interface SummariesQuery {
  search?: string;
  status?: '' | 'active' | 'closed' | 'draft';
  includePaused?: boolean;
  activeOnly?: boolean;
  countsOnly?: boolean;
  cursor?: string;
}

export interface FeedbackQuery {
  q?: string;
  platform?: string;
  target?: string;
  status?: string;
  from?: string;
  to?: string;
  cursor?: string;
}

/** The login revision that the window has seen. A newer one refuses the request. */
interface Authorized {
  authorization_revision: number | undefined;
}
interface OfRound extends Authorized {
  round: string;
}
interface OfFeedback extends OfRound {
  feedback: string;
}

export type ReviewInput =
  | { action: 'list' }
  | { action: 'check-browser' }
  | { action: 'last-check' }
  | (Authorized & { action: 'settings' })
  | (Authorized & { action: 'configure'; enabled: boolean })
  | (Authorized & SummariesQuery & { action: 'summaries' })
  | (Authorized & FeedbackQuery & { action: 'events' | 'recent' })
  | (OfRound & { action: 'overview' | 'members' | 'invite' | 'close' | 'reopen' })
  | (OfRound & { action: 'feedback'; newest: true; limit: 20; cursor?: string })
  | (OfFeedback & { action: 'feedback-item' | 'feedback-image' })
  | (OfRound & { action: 'edit'; title: string; brief?: string; startUrl?: string; sites?: string })
  | (Authorized & { action: 'create'; conversation_id: string; request_id: string; title: string; sites: string });

/** An invitation to a round. */
export interface RoundInvitation {
  roundId: string;
  inviteUrl: string;
  resultsUrl: string;
  /** Where its website begins. */
  url: string;
  /** The conversation had this round already. */
  reused?: boolean;
}

/** Whether the reviewers' browser extension was found: "missing", or its version. */
export interface BrowserCheck {
  version: string;
  checked_at: number;
}

/** What a page of the website looked like: a data URL, empty if it can't be had. */
export interface FeedbackImage {
  data?: string;
  expiresAt?: number;
}

export interface ReviewAnswers {
  list: ListedReview[];
  /** What it finds arrives later. */
  'check-browser': { opened: true };
  'last-check': BrowserCheck | null;
  settings: { enabled: boolean };
  configure: { enabled: boolean };
  recent: ReviewFeedbackPage;
  /** The counts alone if only they were wanted. */
  summaries: { items: RoundSummary[]; nextCursor?: string | null; total?: number; active?: number };
  events: ReviewFeedbackPage;
  overview: Round;
  members: RoundMember[];
  invite: { inviteUrl: string };
  close: { ok: true };
  reopen: Round;
  feedback: { items: RoundFeedback[]; nextCursor?: string | null };
  'feedback-item': RoundFeedback;
  'feedback-image': FeedbackImage;
  edit: { ok: true };
  create: RoundInvitation;
}

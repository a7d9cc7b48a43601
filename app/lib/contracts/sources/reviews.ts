/** Feedback that somebody gave on a website, as the service lists it. Times are Unix milliseconds. */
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

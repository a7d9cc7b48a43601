/** What the window sees of an application update. `message` is a Chinese source text. */
export interface UpdateState {
  state: 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'waiting' | 'installing' | 'error';
  manual: boolean;
  message: string;
  /** The last step. After an installation the update is still there, and `state` says so. */
  failed?: boolean;
  version?: string;
  notes?: string;
  notesEn?: string;
  progress?: number;
  buildID?: string;
}

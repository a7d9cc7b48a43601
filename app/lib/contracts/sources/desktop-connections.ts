/*
 * Sources whose authorization and subscriptions the service keeps. Each operation is a POST below
 * /api/v1/connections/desktop/PROVIDER/.
 */

export type CloudProvider = 'google' | 'gmail' | 'linear' | 'clickup' | 'bitbucket' | 'frameio' | 'websub';

/** What delivers feedback: a team, task, project, workspace or website. Which members there are depends on the source. */
export interface ReceivingScope {
  id: string;
  name: string;
  /** "creating", "live", "paused", "removing", "restore_required" or "failed". */
  state: string;
  url?: string;
  workspace_id?: string;
  resource_id?: string;
  /** Of Frame.io: the organisation. */
  account_id?: string;
  whole_workspace?: boolean;
  whole_project?: boolean;
  team_id?: string;
}

/** How a page in the browser ended. */
export interface BrowserStepAnswer {
  /** "pending", "connected", "selected", "failed" or "expired". */
  status: string;
  /** After the choice of files. */
  selection?: { subscription?: string };
}

export interface CloudFile {
  id: string;
  name: string;
  subscription: string;
}

export interface LinearTeam {
  id: string;
  name: string;
  key?: string;
}

/** An organisation, a workspace, or a task or project in one. */
export interface SelectionRow {
  id: string;
  name?: string;
  workspace_id?: string;
  detail?: string;
}

/** `next` leads to the following page; the last one has none. */
export interface SelectionPage {
  rows: SelectionRow[];
  next?: string | null;
}

export interface DesktopConnectionAnswers {
  authorize: { id: string; url: string };
  picker: { id: string; url: string };
  operation: BrowserStepAnswer;
  disconnect: unknown;
  settings: unknown;
  files: { files?: CloudFile[] };
  teams: { teams?: LinearTeam[]; next?: string | null };
  selections: SelectionPage;
  add: unknown;
  remove: unknown;
  pause: unknown;
  status: { scopes?: ReceivingScope[] };
}

export type DesktopOperation = keyof DesktopConnectionAnswers;

/** By path. */
export type DesktopConnectionRows = {
  [
    Operation in DesktopOperation as `/api/v1/connections/desktop/${CloudProvider}/${Operation}`
  ]: DesktopConnectionAnswers[Operation];
};

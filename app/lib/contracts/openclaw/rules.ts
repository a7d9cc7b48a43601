/** The collaboration rules of an account: texts by section, such as "github" or "feishu/docx/comment". */
export type Rules = Record<string, string>;

/** As they are stored. */
export interface StoredRules {
  version: 1;
  /** Raised by every change. */
  revision: number;
  rules: Rules;
}

/** The rules, and what agents are told because of them. */
export interface RulesPolicy extends StoredRules {
  /** The platforms whose sections count. */
  providers: string[];
  text: string;
  /** SHA-256 of the text. */
  fingerprint: string;
  observed: RulesObservation | null;
}

/** That the plugin handed these rules to an agent. */
export interface RulesObservation {
  /** Names the account. */
  binding: string;
  revision: number;
  installationId?: string;
  /** Unix seconds. */
  at: number;
}

export interface RulesQuery {
  action?: 'get' | 'save' | 'reset';
  /** The one that the change is based on. */
  revision?: number;
  rules?: Rules;
  section?: string;
  /** Only what this computer knows. */
  local?: boolean;
}

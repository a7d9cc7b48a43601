/** What there is on GitHub, as this computer plays it. */
interface Installation {
  id: number;
  account: string;
  repositories: readonly { id: number; repo: string }[];
  /**
   * The installation is still listed, but its repositories don't count.
   */
  suspended?: boolean;
  /** The organization's administrator has to say yes. */
  needsApproval?: boolean;
}

interface Identity {
  id: number;
  login: string;
  installations: readonly Installation[];
}

/**
 * Eight names, so 24 repositories make three rounds.
 */
const parts = ['api', 'web', 'docs', 'mobile', 'billing', 'search', 'login', 'design'];
/**
 * Index 0 is 'acme/api', 8 is 'acme/api-2' and 23 is 'acme/design-3'. Ids run from 100 to 123 and
 * must stay clear of the others below, because the snapshot keys repositories by id.
 */
const several = (owner: string, count: number) =>
  Array.from({ length: count }, (_, index) => ({
    id: 100 + index,
    repo: `${owner}/${parts[index % parts.length]}${index < parts.length ? '' : `-${Math.floor(index / parts.length) + 1}`}`,
  }));

/** The first choice comes first. */
export const identities: readonly Identity[] = [
  {
    id: 501,
    login: 'ann',
    installations: [
      { id: 3, account: 'ann', repositories: [{ id: 7, repo: 'ann/garden' }] },
      { id: 4, account: 'acme', repositories: several('acme', 24) },
      { id: 5, account: 'oldworks', repositories: [{ id: 200, repo: 'oldworks/archive' }], suspended: true },
      { id: 6, account: 'northwind', repositories: [{ id: 210, repo: 'northwind/shop' }], needsApproval: true },
    ],
  },
  {
    id: 502,
    login: 'ben',
    installations: [{ id: 8, account: 'ben', repositories: [{ id: 300, repo: 'ben/notes' }] }],
  },
];

/**
 * Compares as text, since a form answers with '501' while the account stores 501. An unknown or
 * missing id gives undefined.
 */
export const identityOf = (id: unknown) => identities.find((identity) => String(identity.id) === String(id));

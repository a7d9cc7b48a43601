const hidden = '[REDACTED]';

const secretForms = new RegExp(
  [
    String.raw`\bBearer\s+\S+`,
    // A task-list is none, but what follows an escape such as "%3D" may be one.
    String.raw`(?:gh[pousr]_|github_pat_|tvn_|(?:(?<![A-Za-z0-9])|(?<=%[0-9A-F]{2}))sk-)[A-Za-z0-9_-]+`,
    String.raw`(?:token|secret|password|api[_-]?key)["' ]*[:=]["' ]*[^\s,}]+`,
  ].join('|'),
  'gi',
);

/** The value as text, without the given secrets and anything that has the form of one. */
export function redact(value: unknown, secrets: readonly (string | null | undefined)[] = []): string {
  let text = String(value);
  // The longest first: a secret may contain another.
  const known = secrets.filter((secret): secret is string => Boolean(secret)).sort((a, b) => b.length - a.length);
  for (const secret of known) text = text.replaceAll(secret, hidden);
  return text.replace(secretForms, hidden);
}

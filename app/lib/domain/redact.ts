const hidden = '[REDACTED]';

const secretForms = new RegExp(
  [
    String.raw`\bBearer\s+\S+`,
    String.raw`(?<![A-Za-z0-9])(?:gh[pousr]_|github_pat_|sk-|tvn_)[A-Za-z0-9_-]+`,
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

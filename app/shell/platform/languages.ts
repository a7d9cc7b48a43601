/** The user's languages in order of preference, as tags such as "zh-CN", from the variables that every Linux session sets. */
export function preferredLanguages(environment: NodeJS.ProcessEnv = process.env): string[] {
  const locale = environment.LC_ALL || environment.LC_MESSAGES || environment.LANG || '';
  const own = tag(locale);
  if (!own) return [];
  const listed = (environment.LANGUAGE ?? '').split(':').map(tag);
  return [...new Set([...listed, own].filter((language) => language !== null))];
}

/** "zh_CN.UTF-8" gives "zh-CN"; the plain C locale has no language. */
function tag(locale: string): string | null {
  const [, language, region] = /^([a-z]{2,3})(?:_([A-Z]{2}|\d{3}))?(?:[.@]|$)/.exec(locale) ?? [];
  if (!language) return null;
  return region ? `${language}-${region}` : language;
}

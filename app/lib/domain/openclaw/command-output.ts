import { pluginId } from './plugin-policy.js';

/* OpenClaw's output is read for these signs alone. It is never shown or stored. */

const controls = /\u001b\[[0-?]*[ -/]*[@-~]/g;

export const withoutControls = (text: string): string => text.replace(controls, '');

/** Examples that mention an option elsewhere in a line don't count. */
export function hasCliOption(help: string, name: string): boolean {
  return new RegExp(`^[ \\t]+(?:-\\S,?[ \\t]+)?--${name}(?:[\\s=,]|$)`, 'm').test(withoutControls(help));
}

export const hasCliCommand = (help: string, name: string): boolean =>
  new RegExp(`^[ \\t]+${name}[\\s[<]`, 'm').test(`${withoutControls(help)}\n`);

const quotedId = `(["'])${pluginId}\\1`;

export function missingPluginOwner(output: string): boolean {
  const reasons = [
    'has no authoritative package-owner metadata',
    'has ambiguous package ownership',
    'matches conflicting package owners',
    'is not associated with a tracked package install',
  ];
  return new RegExp(`Plugin ${quotedId} (?:${reasons.join('|')})`, 'i').test(output);
}

/** OpenClaw keeps an installation although the command failed afterwards. */
export const installationSaved = (output: string): boolean =>
  new RegExp(`Plugin ${quotedId} installation is saved\\.`, 'i').test(output);

/** The generation that a reload put in place: the only proof that the new copy runs. */
export function reloadReceipt(output: string): number | undefined {
  const text = withoutControls(output);
  if (/replacement not applied|restartRequired\s*[":=]+\s*true/i.test(text)) return undefined;
  const found = new RegExp(`Reloaded plugin ${quotedId} \\(generation (\\d+)\\)`).exec(text);
  const generation = Number(found?.[2]);
  return Number.isSafeInteger(generation) && generation > 0 ? generation : undefined;
}

/** The entry file that a reload chose. */
export function selectedEntry(output: string): string | undefined {
  const lines = withoutControls(output).split(/\r?\n/);
  const marker = `${pluginId}: Selected entry: `;
  const line = lines.find((candidate) => candidate.startsWith(marker));
  return line
    ?.slice(marker.length)
    .replace(/\. Rebuild.*$/, '')
    .trim();
}

import { ref } from 'vue';
import dictionary from '../../app/locales/en.json';
import { translate } from '../../app/locales/translation.js';

export const displayLanguage = ref('en');

/** A text in the display language. Whoever reads it while rendering follows a change of the language. */
export function localize(text: string): string;
export function localize(text: unknown): unknown;
export function localize(text: unknown): unknown {
  return translate(text, dictionary, displayLanguage.value);
}

type Filling = string | number | null | undefined;

export function fillPlaceholders(text: string, values: readonly Filling[]): string {
  return text.replace(/\{p(\d+)\}/g, (_, index: string) => String(values[Number(index)] ?? ''));
}

export const fillTranslated = (text: string, values: readonly Filling[]) => fillPlaceholders(localize(text), values);

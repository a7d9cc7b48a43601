import { computed, ref, shallowRef } from 'vue';
import english from '../../app/locales/en.json';
import { fillPlaceholders, translate, type Dictionary, type Filling } from '../../app/locales/translation.js';

export { fillPlaceholders };

export const displayLanguage = ref('en');
const dictionary = shallowRef<Dictionary>(english);

let screenTexts: Promise<void> | undefined;

/** What only the screens say that load when they are opened. `whenOpened` brings it along. */
export function loadScreenTexts(): Promise<void> {
  screenTexts ??= import('../../app/locales/en-screens.json').then((more) => {
    dictionary.value = { ...english, ...more.default };
  });
  return screenTexts;
}

/** A text in the display language. Whoever reads it while rendering follows a change of the language. */
export function localize(text: string): string;
export function localize(text: unknown): unknown;
export function localize(text: unknown): unknown {
  return translate(text, dictionary.value, displayLanguage.value);
}

/** For what is written in a language of its own, such as a message to somebody. */
export const localizeInto = (language: string, text: string) => translate(text, dictionary.value, language);

/** Every text of the dictionary, in both languages. */
export const knownTexts = computed(() => new Set(Object.entries(dictionary.value).flat()));

/** Several sentences as one text: Chinese puts no space between them. */
export const localizeSentences = (...texts: readonly string[]) =>
  texts.map((text) => localize(text)).join(displayLanguage.value.startsWith('zh') ? '' : ' ');

export const fillTranslated = (text: string, values: readonly Filling[]) => fillPlaceholders(localize(text), values);

/** What people wrote stays as it is; what stands in its place is translated. */
export const writtenText = ({ text = '', generated_text: generated }: { text?: string; generated_text?: boolean }) =>
  generated ? localize(text) : text;

/** A number of things: English has a text of its own for one of them. */
export const counted = (count: number, one: string, many: string) =>
  count === 1 ? localize(one) : fillTranslated(many, [count]);

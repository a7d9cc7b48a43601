import { escaped } from '../page.js';

export interface Choice {
  value: string | number;
  label: string;
  checked?: boolean;
}

/** The fields of one question in a form, of which one or several answers count. */
export function question(text: string, name: string, choices: readonly Choice[], several = false): string {
  const boxes = choices.map(
    ({ value, label, checked }) =>
      `<label><input type="${several ? 'checkbox' : 'radio'}" name="${name}" value="${escaped(String(value))}"` +
      `${checked ? ' checked' : ''}> ${escaped(label)}</label>`,
  );
  // Nothing ticked is an answer too.
  const asked = several ? `<input type="hidden" name="asked" value="${name}">` : '';
  return `<fieldset><legend>${text}</legend>${boxes.join('')}</fieldset>${asked}`;
}

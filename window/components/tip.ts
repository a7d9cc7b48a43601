import type { Directive } from 'vue';

/** What every start of the page shows has its tooltip from here, without the kit, which comes later. */
export const vTip: Directive<HTMLElement, string> = {
  mounted(element, { value }) {
    element.dataset.tip = value;
    // Whoever has pressed it knows, and wants to see what is below.
    element.addEventListener('click', () => (element.dataset.pressed = ''));
    element.addEventListener('pointerenter', () => delete element.dataset.pressed);
  },
  updated(element, { value }) {
    element.dataset.tip = value;
  },
};

import { defineAsyncComponent, type Component } from 'vue';
import { loadScreenTexts } from './translation.js';

/** A screen that loads when it is first opened, together with its texts. */
export const whenOpened = (load: () => Promise<{ default: Component }>) =>
  defineAsyncComponent(async () => {
    const [screen] = await Promise.all([load(), loadScreenTexts()]);
    return screen.default;
  });

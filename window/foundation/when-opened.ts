import { defineAsyncComponent, type Component } from 'vue';
import { loadScreenTexts } from './translation.js';

const screens: (() => Promise<Component>)[] = [];

/** A screen that the start doesn't wait for. It comes together with its texts, at the latest when it is opened. */
export function whenOpened(load: () => Promise<{ default: Component }>): Component {
  let screen: Component | undefined;
  async function open() {
    const [loaded] = await Promise.all([load(), loadScreenTexts()]);
    return (screen = loaded.default);
  }
  screens.push(open);
  return defineAsyncComponent(async () => screen ?? open());
}

/** Once the window has time, so that nobody waits when they open one. */
export async function loadScreens(): Promise<void> {
  for (const open of screens) await open().catch(() => {});
}

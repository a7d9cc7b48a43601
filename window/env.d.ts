/// <reference types="vite/client" />
import type { TavirnBridge, WindowFacts } from '../app/window-bridge/requests.js';
import type { fillTranslated, localize } from './foundation/translation.js';

declare global {
  interface Window {
    tavirn?: TavirnBridge;
    tavirnWindow?: WindowFacts;
  }
}

declare module 'vue' {
  interface ComponentCustomProperties {
    /** A Chinese source text in the display language. */
    $l: typeof localize;
    /** The same, with `{p0}`, `{p1}`, … filled from the list. */
    $f: typeof fillTranslated;
  }
}

/*
 * Reads the wanted state and preferences from the address, builds the scripted main process from
 * them and puts it on `window` where the page looks for its bridge.
 */
import type { Preferences } from '../../../../app/lib/contracts/preferences.js';
import { scriptedMain } from './main-process.js';
import { windowStates, type WindowStateName } from './states.js';

/**
 * Gives the page a scripted main process, as its address asks:
 * `?state=home&theme=dark&locale=zh-CN&sidebar=collapsed&platform=mac`.
 */
const wanted = new URLSearchParams(location.search);
const state = wanted.get('state') ?? 'home';
// Only own keys count, so an inherited name such as `toString` is refused too.
if (!Object.hasOwn(windowStates, state)) {
  throw new Error(`There is no state "${state}", only ${Object.keys(windowStates).join(', ')}.`);
}

const preferences: Partial<Preferences> = { sidebarCollapsed: wanted.get('sidebar') === 'collapsed' };
// Set only when given, because an undefined value would override the state's own theme when
// spread.
if (wanted.has('theme')) preferences.theme = wanted.get('theme') as Preferences['theme'];
if (wanted.has('locale')) preferences.locale = wanted.get('locale') as Preferences['locale'];

const scripted = scriptedMain(state as WindowStateName, preferences);
window.tavirn = scripted.tavirn;
window.tavirnWindow = {
  nativeControlsOverlay: wanted.get('platform') === 'mac',
  theme: preferences.theme,
  locale: preferences.locale,
};
// Lets a test reach the handles as `window.scripted`.
Object.assign(window, { scripted });

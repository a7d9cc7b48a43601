/*
 * Builds the page's half of the bridge on `window`, then exposes the request functions and the
 * window's facts there as frozen globals.
 */
import type { WindowFacts } from '../../window-bridge/requests.js';
import { createBridgeSide } from './side.js';
import { createTavirn } from './tavirn.js';

/** The main process writes it above this script. */
declare const tavirnAppearance: Pick<WindowFacts, 'theme' | 'locale'> | undefined;

const side = createBridgeSide(window);
side.expose('tavirn', createTavirn(side));
// Where nothing declared `tavirnAppearance`, `typeof` still answers instead of throwing, and the
// overlay fact stands alone.
side.expose('tavirnWindow', {
  nativeControlsOverlay: navigator.platform.startsWith('Mac'),
  ...(typeof tavirnAppearance === 'undefined' ? {} : tavirnAppearance),
} satisfies WindowFacts);

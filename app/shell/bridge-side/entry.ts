import type { WindowFacts } from '../../bridge/requests.js';
import { createBridgeSide } from './side.js';
import { createTavirn } from './tavirn.js';

const side = createBridgeSide(window);
side.expose('tavirn', createTavirn(side));
side.expose('tavirnWindow', { nativeControlsOverlay: navigator.platform.startsWith('Mac') } satisfies WindowFacts);

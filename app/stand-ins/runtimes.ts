import { notYet } from './not-yet.js';

/** Coding agents on this computer and their access to feedback. */

export const installCodex = notYet;
export const installHermes = notYet;
export const installDeepSeek = notYet;
export const installOpenCode = notYet;
export const activateHermesPlugin = notYet;
export const ensureCodexControlSocket = notYet;
export const queueCodexMessage = notYet;
export const checkHermesTool = notYet;

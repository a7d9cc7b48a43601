/*
 * Checks which push state wins when several conditions of the receiver hold at once.
 */
import { expect, it } from 'vitest';
import { createReceiverHealth } from '../../../domain/reception/receiver-health.js';
import { receiverStatus, type ReceiverState } from './receiver-status.js';

/**
 * `degraded` is the Bridge's own word here, so it may show up only in the row where nothing
 * overrides it.
 */
const receiver: ReceiverState = {
  bridge: null,
  bridgeBusy: false,
  starting: null,
  startAhead: false,
  startupRecovery: null,
  stopping: false,
  receivingFailure: null,
  runtimeError: '',
  reconnecting: false,
  pushEnabled: true,
  pushState: 'degraded',
  pushHealth: {},
  receiveEstablished: false,
  stoppedByUser: false,
  health: createReceiverHealth(Date.now).snapshot,
};

// The first two rows have a Bridge as well, which proves that switched-off push and a pause rank
// above it. The last has neither Bridge nor start.
it.each([
  [{ pushEnabled: false, bridge: {} }, false, 'disabled'],
  [{ bridge: {} }, true, 'paused'],
  [{ bridge: {} }, false, 'degraded'],
  [{ starting: Promise.resolve() }, false, 'connecting'],
  [{ startAhead: true }, false, 'connecting'],
  [{}, false, 'disconnected'],
])('with the receiver %j and paused %s, push is %s', (state, paused, expected) => {
  expect(receiverStatus({ ...receiver, ...state }, { paused }).pushState).toBe(expected);
});

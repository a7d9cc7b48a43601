import type { FullStatus } from '../../../app/lib/contracts/desktop-status.js';
import { receptionReady } from '../../../app/lib/domain/reception/reception-state.js';

export type Tone = 'success' | 'warning' | 'danger' | 'neutral';

export interface Label {
  text: string;
  tone: Tone;
  /** It goes on by itself. */
  underway?: boolean;
}

const label = (text: string, tone: Tone): Label => ({ text, tone });
const underway = (text: string, tone: Tone): Label => ({ text, tone, underway: true });

export function receivingBadge(status: Partial<FullStatus>): Label {
  const off = status.stoppedByUser ? '接收已停止' : '未启用接收';
  if (status.quitting) return underway('正在退出', 'warning');
  if (status.stopping || (status.receivingFailure && status.running)) return underway('正在停止', 'warning');
  if (status.starting) return underway(status.receivingRetry ? '正在重连' : '正在连接', 'warning');
  if (status.receivingFailure || status.runtimeError || status.credentialError) return label('需要处理', 'danger');
  if (status.paused) return status.running ? underway('正在停止', 'warning') : label(off, 'neutral');
  const degraded = status.running && status.pushState === 'degraded';
  if (status.reconnecting || status.receivingRetry || degraded) return underway('正在重连', 'warning');
  if (receptionReady(status)) return label('正在接收', 'success');
  if (status.running) return underway('正在连接', 'warning');
  // It starts by itself once the login is confirmed.
  if (status.loginChecking && status.onboardingComplete) return underway('正在连接', 'neutral');
  return label(status.connected ? off : '尚未连接', 'neutral');
}

const receivingActive = (status: Partial<FullStatus>) =>
  status.paused !== true && Boolean(status.running || status.starting || status.receivingRetry);

export interface ReceivingControl {
  label: string;
  icon: 'loading' | 'pause' | 'close' | 'play';
  /** The request that the control sends. */
  method: 'start' | 'stop' | 'completeSetup';
  pending: boolean;
}

export function receivingControl(status: Partial<FullStatus>): ReceivingControl {
  const stop = { label: '停止接收', icon: 'pause', method: 'stop', pending: false } as const;
  if (status.quitting) return { label: '正在退出…', icon: 'loading', method: 'stop', pending: true };
  if (status.stopping || (status.running && (status.paused || status.receivingFailure))) {
    return { label: '正在停止…', icon: 'loading', method: 'stop', pending: true };
  }
  if (status.starting) {
    if (status.receivingRetry) return stop;
    return { label: '正在开启…', icon: 'loading', method: 'start', pending: true };
  }
  if (receivingActive(status)) return isConnecting(status) ? { ...stop, label: '取消连接', icon: 'close' } : stop;
  const isSetUp = status.receivingFailure || status.onboardingComplete || status.setupPrepared;
  return { label: '开始接收', icon: 'play', method: isSetUp ? 'start' : 'completeSetup', pending: false };
}

function isConnecting(status: Partial<FullStatus>): boolean {
  if (status.runtimeError || !status.running || receptionReady(status)) return false;
  return status.pushState === 'connecting' || (status.pushState === 'connected' && status.receiveEstablished === false);
}

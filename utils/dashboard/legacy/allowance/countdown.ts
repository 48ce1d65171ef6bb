import { every, stopAll, type Stop } from '@/utils/common/timers';
import { connectionManager, type QuotaInfo } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import type { DashboardContext } from '../../context';
import { NO_QUOTA } from '../state';
import { endConnection, EXPIRY_NOTICES, type EndNotice } from './end';
import { claimSlot, createSlotOwnerToken, ownsSlot, releaseSlot } from './slot';
import { formatMinutesToMMSS } from './texts';

const TICK_MS = 1_000;

const secondsOf = ({ remainingDurationMinutes }: QuotaInfo): number | null =>
  remainingDurationMinutes !== null && remainingDurationMinutes > 0 ? Math.floor(remainingDurationMinutes * 60) : null;

const timeLeftText = (seconds: number) => `剩餘 ${formatMinutesToMMSS(seconds)}`;

/** For one connection: shows what the heartbeat says is left, and ends the connection once when that is nothing. */
export function followQuota(context: DashboardContext): Stop {
  const { store, clock, events } = context;
  const token = createSlotOwnerToken();
  let remainingSeconds: number | null = null;
  let stopTicks: Stop | null = null;
  let fired = false;

  const showText = (displayText: string) =>
    store.set({ quotaCountdown: { ...store.get().quotaCountdown, displayText } });

  function stopCountdown(): void {
    stopTicks?.();
    stopTicks = null;
  }

  function end(notice: EndNotice): void {
    stopCountdown();
    if (fired) return;
    fired = true;
    void endConnection(context, notice);
  }

  function expire(reason: keyof typeof EXPIRY_NOTICES): void {
    if (fired || ownsSlot(token)) return end(EXPIRY_NOTICES[reason]);
    const facts = { reason, isSlotOwner: false, remainingSeconds };
    logApp('warn', '[VPN-65] quota 倒數在非插槽持有者上歸零 → 已抑制斷線', facts);
    stopCountdown();
  }

  function tick(): void {
    if (remainingSeconds === null) return;
    remainingSeconds -= 1;
    if (remainingSeconds > 0) return showText(timeLeftText(remainingSeconds));
    showText('時間已到');
    expire('duration');
  }

  function startCountdown(seconds: number): void {
    stopCountdown();
    remainingSeconds = seconds;
    stopTicks = every(TICK_MS, tick, clock);
    showText(timeLeftText(seconds));
  }

  function onQuotaUpdate(report: QuotaInfo): void {
    const { remainingTrafficMb, remainingDurationMinutes, isLimited } = report;
    store.set({ quotaCountdown: { remainingTrafficMb, remainingDurationMinutes, isLimited, displayText: '' } });
    const seconds = secondsOf(report);
    if (seconds !== null) return startCountdown(seconds);
    if (remainingTrafficMb === null) return isLimited ? undefined : stopCountdown();
    if (remainingTrafficMb > 0) return showText(`剩餘 ${Math.round(remainingTrafficMb)} MB`);
    showText('流量已用完');
    expire('traffic');
  }

  /** Timers stand still in the background, so the count begins anew from the last report. */
  function followApp({ state }: { state: string }): void {
    if (state !== 'active') return stopCountdown();
    const seconds = secondsOf(connectionManager.quotaInfo);
    if (seconds !== null) startCountdown(seconds);
  }

  const { tookOver, seq } = claimSlot(token);
  if (tookOver) {
    const facts = { slotOwnerChanged: true, hadPreviousOwner: true, ownerSeq: seq };
    logApp('warn', '[VPN-65] quota 回調插槽被另一個 instance 接管（同時有 >1 個 dashboard）', facts);
  }
  connectionManager.onQuotaUpdate = onQuotaUpdate;
  connectionManager.onForceDisconnect = (message) => end({ title: '連線已中斷', message });

  return stopAll(events.on('appState', followApp), stopCountdown, () => {
    store.set({ quotaCountdown: NO_QUOTA });
    if (!releaseSlot(token)) return;
    connectionManager.onQuotaUpdate = null;
    connectionManager.onForceDisconnect = null;
  });
}

import { every, stopAll, type Stop } from '@/utils/common/timers';
import { connectionManager, type QuotaInfo } from '@/utils/connection-manager';
import type { DashboardContext } from '../../context';
import { NO_QUOTA } from '../state';
import { endConnection, EXPIRY_NOTICES, type EndNotice } from './end';
import { formatMinutesToMMSS } from './texts';

const TICK_MS = 1_000;

const secondsOf = ({ remainingDurationMinutes }: QuotaInfo): number | null =>
  remainingDurationMinutes !== null && remainingDurationMinutes > 0 ? Math.floor(remainingDurationMinutes * 60) : null;

const timeLeftText = (seconds: number) => `剩餘 ${formatMinutesToMMSS(seconds)}`;

/** For one connection: shows what the heartbeat says is left, and ends the connection once when that is nothing. */
export function followQuota(context: DashboardContext): Stop {
  const { store, clock, events } = context;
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

  const expire = (reason: keyof typeof EXPIRY_NOTICES): void => end(EXPIRY_NOTICES[reason]);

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

  connectionManager.onQuotaUpdate = onQuotaUpdate;
  connectionManager.onForceDisconnect = (message) => end({ title: '連線已中斷', message });

  return stopAll(events.on('appState', followApp), stopCountdown, () => {
    store.set({ quotaCountdown: NO_QUOTA });
    connectionManager.onQuotaUpdate = null;
    connectionManager.onForceDisconnect = null;
  });
}

/*
 * Runs the heartbeat of the recorded connection as one of two timers: a steady period, or single
 * retries with growing waits after repeated failures. Each beat passes through `sendHeartbeat`,
 * which skips, or sends and hands the outcome to `takeReply` or `takeFailure`. A reply can change
 * the period and carry orders, and a failure can sign the user out or start the back-off.
 * `isTunnelReady` on the shared connection tells `resume` whether it may start the period again.
 */
import { currentAppState } from '@/platform/app-state';
import { devConsole } from '@/platform/console';
import { systemClock } from '@/utils/common/clock';
import { guarded } from '@/utils/common/guarded';
import { createTimerSlot, every, type Stop } from '@/utils/common/timers';
import { dnsDeathWatcher } from '@/utils/dns-death';
import { logApp } from '@/utils/logger';
import type { RecordedConnection } from '../connection';
import { logHeartbeatFailure, signOutIfTerminated } from './failure';
import { followOrders } from './orders';
import { requestHeartbeat, type HeartbeatReply } from './request';
import { NO_QUOTA, type HeartbeatHooks } from './types';

const HEARTBEAT_INTERVAL_LIMITED_MS = 60_000;
const HEARTBEAT_INTERVAL_UNLIMITED_MS = 300_000;
const MAX_HEARTBEAT_FAILURES = 3;
const HEARTBEAT_BACKOFF_BASE_MS = 30_000;
/**
 * Waits run 30, 60, 120, 240 and then 300 seconds for every further failure.
 */
const HEARTBEAT_BACKOFF_MAX_MS = 300_000;

type SkipReason = 'paused' | 'not_connected' | 'no_user' | 'no_node';

/** Tells the backend again and again that the connection stands, and hears what is left of the allowance. */
export class Heartbeat {
  /**
   * Starts out unlimited, so a first period is five minutes until a reply says otherwise.
   */
  quotaInfo = NO_QUOTA;
  /**
   * Null means that no period runs. `resume` and `resumeHeartbeat` decide by it.
   */
  private stopInterval: Stop | null = null;
  private readonly backoffTimer = createTimerSlot(systemClock);
  /**
   * Failures in a row. Any reply sets it back to zero, even one without data.
   */
  private failureCount = 0;
  private isPaused = false;
  /**
   * Keeps a repeated skip for the same reason down to one log line. A beat that goes out clears
   * it.
   */
  private lastSkipReason: SkipReason | null = null;

  constructor(
    private readonly connection: RecordedConnection,
    private readonly hooks: HeartbeatHooks,
  ) {}

  /** Sends one at once, and then one a period. */
  startHeartbeat(): void {
    if (this.isPaused && currentAppState() === 'active') {
      this.isPaused = false;
      logApp('info', '[VPN627_HB_UNPAUSE_ON_START] appState=active');
    }
    // Without this a restart would leave the old interval beating beside the new one.
    this.stopHeartbeat();
    this.connection.isTunnelReady = true;
    // Fixed for the life of the interval, which is why `takeReply` restarts it when the limit
    // comes or goes.
    const periodMs = this.quotaInfo.isLimited ? HEARTBEAT_INTERVAL_LIMITED_MS : HEARTBEAT_INTERVAL_UNLIMITED_MS;
    this.stopInterval = every(periodMs, () => this.beat(), systemClock);
    this.sendHeartbeat().catch((error: unknown) => devConsole.error('心跳發送失敗', error));
  }

  private stopHeartbeat(): void {
    this.stopInterval?.();
    this.stopInterval = null;
  }

  /** The tunnel has been found up. */
  resumeHeartbeat(): void {
    if (!this.connection.isConnected) return;
    this.connection.isTunnelReady = true;
    // A period that began in the background only skips its beats, until it is started in the foreground.
    if (this.stopInterval && !this.isPaused) return;
    // A tunnel just found up gets three new failures before the next back-off.
    this.failureCount = 0;
    this.startHeartbeat();
  }

  pause(): void {
    if (this.isPaused) return;
    this.isPaused = true;
    logApp('info', `[VPN627_HB_PAUSE] connected=${this.connection.isConnected}`);
    // The connection and its `isTunnelReady` are left alone, so that `resume` can tell whether to
    // start again.
    this.stopHeartbeat();
    this.backoffTimer.clear();
  }

  resume(): void {
    if (currentAppState() !== 'active') return;
    const wasPaused = this.isPaused;
    this.isPaused = false;
    if (wasPaused) this.failureCount = 0;
    const { isConnected, isTunnelReady } = this.connection;
    // After a back-off `isTunnelReady` is false, so a return to the foreground starts nothing
    // until `resumeHeartbeat` has set it.
    const start = isConnected && isTunnelReady && (wasPaused || (!this.stopInterval && !this.backoffTimer.isSet()));
    const facts = `wasPaused=${wasPaused} connected=${isConnected} tunnelReady=${isTunnelReady} start=${start}`;
    if (wasPaused || start) logApp('info', `[VPN627_HB_RESUME] ${facts}`);
    if (!start) return;
    this.startHeartbeat();
    guarded(() => dnsDeathWatcher.noteForegroundResume());
  }

  /** The connection is over. */
  end(): void {
    // `isPaused` survives, so a connection made while the app rests in the background still skips
    // its beats.
    this.stopHeartbeat();
    this.backoffTimer.clear();
    this.failureCount = 0;
    this.quotaInfo = NO_QUOTA;
  }

  /** As at the app's start. */
  reset(): void {
    this.end();
    this.isPaused = false;
    this.lastSkipReason = null;
  }

  /** Rejects only when a hook throws. */
  async sendHeartbeat(): Promise<void> {
    const { current } = this.connection;
    if (this.isPaused || !current) return this.noteSkip(this.isPaused ? 'paused' : 'not_connected');
    const { context, ended } = current;
    // An id of 0 counts as missing.
    if (!context.userId || !context.nodeId) return this.noteSkip(context.userId ? 'no_node' : 'no_user');
    this.lastSkipReason = null;
    guarded(() => dnsDeathWatcher.onHeartbeatTick());
    // Turns a rejection into a value, so that the one check below drops late failures as well as
    // late replies.
    const outcome = await requestHeartbeat(context, this.hooks.getTrafficBytes?.() ?? 0, ended).then(
      (reply) => ({ reply }),
      (error: unknown) => ({ error }),
    );
    // What the backend says of a connection that has ended must not reach the next one.
    if (ended.aborted) return;
    return 'error' in outcome ? this.takeFailure(outcome.error) : this.takeReply(outcome.reply);
  }

  private beat(): void {
    this.sendHeartbeat().catch((error: unknown) => logApp('error', '心跳發送失敗', error));
  }

  private noteSkip(reason: SkipReason): void {
    if (reason !== this.lastSkipReason) logApp('warn', `[VPN627_HB_SKIP] reason=${reason}`);
    this.lastSkipReason = reason;
  }

  private async takeReply(reply: HeartbeatReply | null): Promise<void> {
    // A reply without data still proves that the backend answered, but it leaves the quota as it
    // was.
    this.failureCount = 0;
    if (!reply) return;
    const wasLimited = this.quotaInfo.isLimited;
    this.quotaInfo = reply.quotaInfo;
    this.hooks.onQuotaUpdate?.(reply.quotaInfo);
    // Beats at once with the new period. The next reply normally shows the same limit, so this
    // does not loop. The connection is checked again because the quota listener has just run and
    // may have ended it.
    if (this.quotaInfo.isLimited !== wasLimited && this.connection.isConnected) this.startHeartbeat();
    await followOrders(reply, this.hooks);
  }

  private takeFailure(error: unknown): void {
    // Comes before the count, so a closed account causes neither a failure line nor a retry.
    if (signOutIfTerminated(error)) return this.stopHeartbeat();
    this.failureCount += 1;
    logHeartbeatFailure(error, this.failureCount);
    if (this.failureCount >= MAX_HEARTBEAT_FAILURES) this.backOff(this.failureCount);
  }

  /** Single heartbeats follow. The period comes back only when someone has found the tunnel up. */
  private backOff(failureCount: number): void {
    this.stopHeartbeat();
    this.connection.isTunnelReady = false;
    const doublings = failureCount - MAX_HEARTBEAT_FAILURES;
    // Failure 3 waits 30 s, failure 5 waits 30 × 4 = 120 s, and failure 7 would wait 480 s but is
    // held to 300.
    const backoffMs = Math.min(HEARTBEAT_BACKOFF_BASE_MS * 2 ** doublings, HEARTBEAT_BACKOFF_MAX_MS);
    logApp('warn', `心跳退避重試，${backoffMs / 1000}秒後重試`, { failureCount, backoffMs });
    this.backoffTimer.set(backoffMs, () => this.isPaused || this.beat());
    // Called once the timer is set, so a listener that ends the connection also clears that retry.
    this.hooks.onConnectionUnstable?.(failureCount);
  }
}

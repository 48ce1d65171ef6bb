/*
 * Leads one press through its phases: confirming, running, cooldown and back to idle. The phase
 * lives in a store for the row to show, while the time of the last attempt is shared by the whole
 * process, so a fresh row can still have to wait. `start` ties the countdown to the mounted row; a
 * rotation under way does not depend on it.
 */
import type { Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { createStore } from '@/utils/screen';
import { classifyRotateError } from './failure';
import { confirmsRotation, wantsRetry } from './prompts';
import { markRotateAttempted, rotateCooldownRemainingMs } from './rate-limit';
import { PLATFORM, rotateVpnConfig } from './request';

const SECOND_MS = 1_000;

/** The screen that shows the row. */
export interface RotationHost {
  userId?: number | null;
  /** The place to end the running connection. */
  onBeforeRotate?(): void | Promise<void>;
  onRotated?(): void | Promise<void>;
  onToast?(text: string, type: 'error' | 'info' | 'success'): void;
  /** A dialog that holds the row can close before the question comes. */
  onRequestHostDismiss?(): void;
}

interface RotationState {
  phase: 'idle' | 'confirming' | 'running' | 'cooldown';
  cooldownSeconds: number;
}

export const waitText = (seconds: number): string => `請等 ${seconds} 秒後再試`;

/** Asks, has the configuration made anew, tells how it went, and waits out the rate limit. */
export function createConfigRotation(clock: Clock) {
  const store = createStore<RotationState>({ phase: 'idle', cooldownSeconds: 0 });
  const ticker = createTimerSlot(clock);
  let isMounted = false;
  // Rounded up, so 1 ms left still shows as 1 second, and 0 means that the wait is over.
  const secondsLeft = () => Math.ceil(rotateCooldownRemainingMs(clock.now()) / SECOND_MS);

  // Reads the time left anew at each tick instead of counting down, so a late tick does not
  // lengthen the wait.
  function coolDown(): void {
    const cooldownSeconds = secondsLeft();
    store.set({ phase: cooldownSeconds > 0 ? 'cooldown' : 'idle', cooldownSeconds });
    // A rotation goes on after its host has closed; only the counting does not.
    if (cooldownSeconds > 0 && isMounted) ticker.set(SECOND_MS, coolDown);
  }

  async function rotate(host: RotationHost, retrying: boolean): Promise<void> {
    if (!host.userId) {
      host.onToast?.('未取得使用者資訊，請重新登入', 'error');
      return store.set({ phase: 'idle' });
    }
    // Another row may have made an attempt meanwhile, and a retry passes here too: 12 s after the
    // attempt it is told to wait 18 s.
    if (secondsLeft() > 0) {
      host.onToast?.(waitText(secondsLeft()), 'info');
      return coolDown();
    }
    // Marked before the work, so that a failed attempt counts against the limit as well.
    markRotateAttempted(clock.now());
    store.set({ phase: 'running' });
    logApp('info', 'vpn_config_rotate UI flow started', { platform: PLATFORM, retrying });
    try {
      // Awaited first: if ending the connection fails, the request is not sent and the failure is
      // shown.
      await host.onBeforeRotate?.();
      const { platform, configVersion } = await rotateVpnConfig(host.userId);
      logApp('info', 'vpn_config_rotate UI flow succeeded', { platform, configVersion });
      await host.onRotated?.();
      host.onToast?.('配置已更新，請重新連線', 'success');
    } catch (error) {
      const failure = classifyRotateError(error);
      const { kind, originalMessage } = failure;
      logApp('error', 'vpn_config_rotate UI flow failed', { kind, originalMessage });
      // The retry runs its own cooldown, so this round must not go on to the one below.
      if (await wantsRetry(failure)) return rotate(host, true);
    }
    // The wait began with the attempt: after 5 s of work, 25 s are left.
    coolDown();
  }

  return {
    store,
    start() {
      isMounted = true;
      // The countdown stopped with the last unmount; this brings the seconds up to date and goes
      // on, or ends in idle.
      if (store.get().phase === 'cooldown') coolDown();
      return () => {
        isMounted = false;
        ticker.clear();
      };
    },
    async press(host: RotationHost): Promise<void> {
      // The phase changes before the first await, so a second press finds it taken and opens no
      // second question.
      if (store.get().phase !== 'idle') return;
      store.set({ phase: 'confirming' });
      host.onRequestHostDismiss?.();
      if (await confirmsRotation()) await rotate(host, false);
      else store.set({ phase: 'idle' });
    },
  };
}

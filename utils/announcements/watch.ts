/*
 * Decides when a screen asks for the announcement: on focus, on return to the foreground, at each
 * poll, after a change of account and when the network comes back. `stopTimers` is both the handle
 * of the running timers and the sign that the screen is active, so refreshes are dropped while it
 * is null.
 */
import { currentAppState, onAppStateChange } from '@/platform/app-state';
import type { Clock } from '@/utils/common/clock';
import { every, type Stop, stopAll } from '@/utils/common/timers';
import { memberAccountTag } from '@/utils/credentials/jwt';
import type { AnnouncementController, RefreshTrigger } from './controller';

const POLL_INTERVAL_MS = 300_000;
const TICK_MS = 1_000;

/** Keeps the announcement fresh for one screen, and only while the member can see that screen. */
export function createAnnouncementWatch(controller: AnnouncementController, clock: Clock) {
  let stopTimers: Stop | null = null;
  let wasOffline = false;

  function refreshIfActive(trigger: RefreshTrigger): void {
    if (stopTimers) void controller.refresh(trigger);
  }

  function activate(trigger: RefreshTrigger): void {
    if (stopTimers) return;
    // Has to be set before `refreshIfActive` below, which would otherwise drop the first refresh.
    stopTimers = stopAll(
      every(POLL_INTERVAL_MS, () => refreshIfActive('poll'), clock),
      every(TICK_MS, controller.tick, clock),
    );
    controller.setActive(true);
    controller.tick();
    refreshIfActive(trigger);
  }

  function rest(): void {
    stopTimers?.();
    stopTimers = null;
    controller.setActive(false);
  }

  return {
    /** The screen is the one in front, until the returned function is called. */
    focus(): Stop {
      // If the app is in the background now, the listener below activates the watch later, with
      // `foreground` as the trigger.
      if (currentAppState() === 'active') activate('focus');
      return stopAll(
        onAppStateChange((state) => (state === 'active' ? activate('foreground') : rest())),
        rest,
      );
    },

    noteToken(memberToken: string | null): void {
      if (controller.bindAccount(memberAccountTag(memberToken))) refreshIfActive('account');
    },

    noteOffline(isOffline: boolean): void {
      // Only the step from offline to online counts; a repeated online report asks nothing.
      if (wasOffline && !isOffline) refreshIfActive('network');
      wasOffline = isOffline;
    },
  };
}

import { boxModule } from '@/platform/native-modules';
import { openUrl } from '@/platform/open-url';
import { CAPTIVE_PORTAL_LOGIN_URL } from '@/settings/captive-portal';
import { errorMessage } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { abortInflightTicketCalls, connectionManager } from '@/utils/connection-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import { openTimerWindow } from '@/utils/tunnel/timer-window';
import { STATE_MARKER, type Phase } from './phase';

const PAUSE_THROTTLE_MS = 5_000;
const DETAIL_LIMIT = 120;
/** After a resume that failed: the network may come back in pieces. */
const RESUME_RETRIES_MS = [2_000, 5_000, 15_000, 30_000];
/** For one try and the wait after it. The user logs in with a browser, and behind it the app's timers stand still. */
const TIMER_WINDOW_MS = 120_000;

function mark(phase: 'pause' | 'resume', outcome: string, detail: string, more = {}): void {
  fireMarker(STATE_MARKER, { phase, outcome, detail: detail.slice(0, DETAIL_LIMIT), ...more });
}

async function isPauseAccepted(): Promise<boolean> {
  const answer = await boxModule()
    ?.captivePortalPauseAck?.()
    .catch(() => false);
  return answer === true;
}

const noteFailure = (what: string) => (error: unknown) =>
  logApp('warn', `[CaptivePortal] ${what}`, { error: errorMessage(error) });

/** Takes the tunnel down so that the portal's login page can be reached, and brings it back. No flow rejects. */
export function createFlows({ is, setPhase }: Phase) {
  let pausedByApp = false;
  let resumeRetryArmed = false;
  let resumeRetries = 0;
  const retryTimer = createTimerSlot(systemClock);
  let lastPauseAt = -Infinity;
  let flowGeneration = 0;
  let timerWindow: ReturnType<typeof openTimerWindow> | null = null;

  /** Gives the test whether a later flow, or the end of the intent, has taken this one's place. */
  function beginFlow(): () => boolean {
    retryTimer.clear();
    timerWindow?.close();
    const own = ++flowGeneration;
    return () => own !== flowGeneration;
  }

  function notePaused(why: string): void {
    pausedByApp = true;
    setPhase('paused', why);
  }

  async function runPauseFlow(detail: string): Promise<void> {
    if (!is('confirmed') || Date.now() - lastPauseAt < PAUSE_THROTTLE_MS) return;
    lastPauseAt = Date.now();
    resumeRetryArmed = false;
    const isOvertaken = beginFlow();
    setPhase('pausing', detail);
    try {
      const isAccepted = await isPauseAccepted();
      if (isOvertaken()) return;
      if (!isAccepted) {
        setPhase('confirmed', 'pause_ack_rejected');
        return mark('pause', 'refused_ack', detail);
      }
      abortInflightTicketCalls('captive');
      await vedo().close('captive_portal_pause');
      if (isOvertaken()) return;
      await connectionManager.disconnect().catch(noteFailure('disconnect failed'));
      if (isOvertaken()) return;
      notePaused('pause_done');
      mark('pause', 'ok', detail, { pause_reason: 'captive_portal', resume_intent: true });
      await openUrl(CAPTIVE_PORTAL_LOGIN_URL).catch(noteFailure('login page not opened'));
    } catch (error) {
      if (isOvertaken()) return;
      setPhase('confirmed', 'pause_failed');
      mark('pause', 'fail', errorMessage(error));
    }
  }

  async function runResumeFlow(detail: string): Promise<void> {
    if (!is('paused')) return;
    if (!pausedByApp) return mark('resume', 'refused_not_paused_by_app', detail);
    const isOvertaken = beginFlow();
    setPhase('resuming', detail);
    timerWindow = openTimerWindow('captive_resume', TIMER_WINDOW_MS);
    try {
      await vedo().resumeFromCaptivePortal(isOvertaken);
      if (isOvertaken()) return;
      pausedByApp = resumeRetryArmed = false;
      setPhase('idle', 'resume_done');
      mark('resume', 'ok', detail);
    } catch (error) {
      if (isOvertaken()) return;
      resumeRetryArmed = true;
      setPhase('paused', 'resume_failed');
      mark('resume', 'fail', errorMessage(error));
      const retryInMs = RESUME_RETRIES_MS[resumeRetries++];
      if (retryInMs !== undefined) retryTimer.set(retryInMs, () => void retryResume('timed_retry'));
    } finally {
      if (!isOvertaken() && !retryTimer.isSet()) timerWindow.close();
    }
  }

  async function retryResume(detail: string): Promise<void> {
    if (!resumeRetryArmed || !is('paused')) return;
    resumeRetryArmed = false;
    await runResumeFlow(detail);
  }

  return {
    notePaused,
    runPauseFlow,
    runResumeFlow,
    overtakeFlow: (): void => void beginFlow(),

    /** The user is back: a resume that has failed, or is about to, gets all its retries again. */
    returnToApp(): void {
      resumeRetries = 0;
      void retryResume('app_active_retry');
    },

    relinquishResumeIntent(reason: string): void {
      beginFlow();
      abortInflightTicketCalls('captive_terminal');
      pausedByApp = resumeRetryArmed = false;
      setPhase('idle', reason);
    },
  };
}

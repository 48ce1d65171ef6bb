import { onAppStateChange } from '@/platform/app-state';
import { boxModule } from '@/platform/native-modules';
import { asRecord, errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { createFlows } from './flows';
import { createPhase } from './phase';

/** The app's view of a network that wants a login first, as a hotel's does. The native part detects it. */
export class CaptivePortalState {
  private readonly phase = createPhase();
  private readonly flows = createFlows(this.phase);
  private appStateSubscribed = false;
  private areActionsPassedOn = false;

  readonly getPhase = this.phase.getPhase;
  readonly isGateActive = this.phase.isGateActive;
  readonly noteGateSkip = this.phase.noteGateSkip;
  readonly isPausedForPortal = this.phase.isPaused;
  readonly onPauseChange = this.phase.onPauseChange;

  /** Whether the gate holds this work back; the skip is then counted. */
  readonly holdsBack = (detail: string): boolean => {
    if (!this.isGateActive()) return false;
    this.noteGateSkip(detail);
    return true;
  };

  /** For whoever begins to pass the native actions on. The app's state is followed for the rest of the process. */
  ensureSubscribed(): void {
    this.areActionsPassedOn = true;
    if (this.appStateSubscribed) return;
    this.appStateSubscribed = true;
    connectionManager.isHeldByCaptivePortal = this.holdsBack;
    onAppStateChange((state) => state === 'active' && void this.onAppActive());
    void this.onAppActive();
  }

  receiveNativeCaptiveAction(context: unknown): void {
    const { action, state } = asRecord(context) ?? {};
    try {
      this.apply(action, state);
    } catch (error) {
      logApp('warn', '[CaptivePortal] receiveNativeCaptiveAction failed', { error: errorMessage(error) });
    }
  }

  /** For whoever stops passing the native actions on: without them no pause or portal would be heard to end. */
  abandonPause(reason: string): void {
    this.areActionsPassedOn = false;
    this.endPause(reason);
  }

  /** The user wants a tunnel now, and the gate would refuse it the ticket. */
  endPause(reason: string): void {
    if (!this.phase.is('idle')) return this.flows.relinquishResumeIntent(reason);
    // A pause goes on after "portal_cleared".
    this.flows.overtakeFlow();
  }

  private apply(action: unknown, state: unknown): void {
    switch (action) {
      case 'portal_confirmed':
        return this.confirm('native_portal_confirmed');
      case 'pause_request':
        if (state === 'confirmed_portal') this.confirm('validated_native_pause_request');
        return void this.flows.runPauseFlow('native_pause_request');
      case 'pause_confirmed':
        return this.flows.notePaused('native_pause_confirmed');
      case 'resume_request':
        return void this.flows.runResumeFlow('native_resume_request');
      case 'portal_cleared':
        if (!this.phase.is('paused', 'resuming')) this.phase.setPhase('idle', action);
        return;
      case 'coordinator_reset':
      case 'pause_orphaned':
      case 'resume_giveup':
        return this.flows.relinquishResumeIntent(action);
    }
  }

  private confirm(why: string): void {
    if (this.phase.is('idle')) this.phase.setPhase('confirmed', why);
  }

  /** The user may have answered the system's notice while the app was away. */
  private async onAppActive(): Promise<void> {
    const pending = await boxModule()
      ?.captivePortalConsumePendingAction?.()
      .catch(() => null);
    if (!this.areActionsPassedOn) return;
    if (pending !== 'pause_login') return this.flows.returnToApp();
    this.confirm('validated_pending_ui_action');
    await this.flows.runPauseFlow('pending_ui_action');
  }
}

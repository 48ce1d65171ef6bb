import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { unbindProcessFromNetwork } from './process-binding';

/**
 * Supervises tunnels of the access-token lane. No build starts that lane yet, so there is
 * nothing to supervise: the state is "idle" throughout.
 */
export class ReconnectManager {
  /** Ends the supervision. May be called at any time. */
  stop(): void {
    mobileResumeCoordinator.cancelPending('reconnect_manager_stop');
    void unbindProcessFromNetwork({ trigger: 'reconnect-manager:stop' });
  }

  /** Whether the phone has only just changed networks under a supervised tunnel. */
  isInNetworkHandoverGraceWindow(): boolean {
    return false;
  }
}

export const reconnectManager = new ReconnectManager();

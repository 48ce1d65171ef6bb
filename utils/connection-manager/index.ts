import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';

export interface TokenFreshnessResult {
  outcome: 'no_token' | 'refresh_failed';
  remainingSecBefore: number | null;
  remainingSecAfter: number | null;
}

const unread = { remainingSecBefore: null, remainingSecAfter: null };

/**
 * The service's side of a connection of the access-token lane. No build starts that lane
 * yet: there is no token, no connection is ever recorded, and so no heartbeat runs.
 */
export class ConnectionManager {
  private isPaused = false;

  isCurrentlyConnected(): boolean {
    return false;
  }

  /** The app left the foreground. */
  pause(): void {
    mobileResumeCoordinator.cancelPending('connection_manager_pause');
    if (this.isPaused) return;
    this.isPaused = true;
    logApp('info', '[VPN627_HB_PAUSE] connected=false');
  }

  /** The app is back and its connection still stands. */
  resume(): void {
    this.isPaused = false;
  }

  /** Ends the recorded connection and reports it. */
  async disconnect(): Promise<void> {
    mobileResumeCoordinator.cancelPending('connection_manager_disconnect');
  }

  cleanup(): void {
    mobileResumeCoordinator.cancelPending('connection_manager_cleanup');
    this.isPaused = false;
  }

  /** Looks after the access token on a return to the foreground, once the tunnel has had its turn. */
  ensureFreshAccessToken({ reason }: { reason: 'resume' }): Promise<TokenFreshnessResult> {
    const check = (): TokenFreshnessResult => {
      const times = { remaining_sec_before: null, remaining_sec_after: null };
      fireMarker('sprint54-resume-token-catchup', { reason, ...times, renewal_outcome: 'no_token' });
      return { outcome: 'no_token', ...unread };
    };
    const cancelled = (): TokenFreshnessResult => ({ outcome: 'refresh_failed', ...unread });
    return mobileResumeCoordinator.schedule('control_plane', 'access-token-catchup', check, cancelled);
  }
}

export const connectionManager = new ConnectionManager();

import type { ChangePasswordOutcome } from '@/utils/account/change-password';
import type { SessionEndReason } from './end-marker';

/** What differs between brands with members and brands without. */
export interface Lane {
  /** The stored session can be shown without asking the service, and so before anything listens for its end. */
  readonly restoresOffline: boolean;
  restore(): Promise<void>;
  /** The access token has run out, or the tokens were refused or revoked. The notice may name the reason for an end. */
  renewOrEnd(notice: SessionEndReason | null): Promise<void>;
  /** Runs the sign-out with what tells the service of it. */
  signOut(leave: (logOut: () => Promise<void>) => Promise<void>): Promise<void>;

  // What only brands without members offer. Members are refused.
  signIn(username: string, password: string): Promise<void>;
  signInAnonymous(): Promise<void>;
  signInBiometric(): Promise<void>;
  changePassword(currentPassword: string, newPassword: string): Promise<ChangePasswordOutcome>;
}

/** Ends the session that stands, and then does what comes `next`. Callers at the same time share one end. */
export type EndSession = (reason: SessionEndReason, next?: () => Promise<void>) => Promise<void>;

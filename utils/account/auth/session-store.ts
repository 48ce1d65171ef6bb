import { tokenManager } from '@/utils/credentials/token-manager';
import type { AuthSession } from './session';

export interface QuickSignInState {
  /** The phone has a lock: a PIN is enough. */
  biometricAvailable: boolean;
  biometricEnabled: boolean;
  /** After a sign-in by password: what to offer quick sign-in with. */
  pendingBiometricEnablePromptRefreshToken: string | null;
}

interface AuthState extends QuickSignInState {
  /** Null while nobody is signed in. */
  session: AuthSession | null;
  /** The stored session is still being read. */
  isLoading: boolean;
}

/** The session as the screens see it, and the counters by which late work finds that it was overtaken. */
export class SessionStore {
  /** Raised by every end of a session. */
  sessionGeneration = 0;
  /** Raised by every sign-in. */
  signIns = 0;
  private runningEnds = 0;
  private state: AuthState = {
    session: null,
    isLoading: true,
    biometricAvailable: false,
    biometricEnabled: false,
    pendingBiometricEnablePromptRefreshToken: null,
  };
  private readonly listeners = new Set<() => void>();

  get sessionEnding(): boolean {
    return this.runningEnds > 0;
  }

  readonly getState = (): AuthState => this.state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Tells the screens; nothing is stored. */
  change(change: Partial<AuthState>): void {
    this.state = { ...this.state, ...change };
    this.listeners.forEach((listener) => listener());
  }

  /** Stores the session of a brand without members. Null deletes its tokens. */
  async setSession(session: AuthSession | null): Promise<void> {
    if (session) {
      this.signIns += 1;
      await Promise.all([tokenManager.setToken(session.token), tokenManager.setRefreshToken(session.refreshToken)]);
    } else {
      await tokenManager.clearToken();
    }
    this.change({ session });
  }

  /** A member is never anonymous, whatever the token says. */
  async setMemberSession({ token, refreshToken }: AuthSession): Promise<void> {
    this.signIns += 1;
    await Promise.all([tokenManager.setMemberToken(token), tokenManager.setMemberRefreshToken(refreshToken)]);
    this.change({ session: { token, refreshToken, isAnonymous: false } });
  }

  /** No refresh that starts or lands while this work runs may bring the session back. */
  async whileEnding(work: () => Promise<void>): Promise<void> {
    this.sessionGeneration += 1;
    this.runningEnds += 1;
    try {
      await work();
    } finally {
      this.runningEnds -= 1;
    }
  }
}

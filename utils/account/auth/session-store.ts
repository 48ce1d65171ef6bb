import { tokenManager } from '@/utils/credentials/token-manager';
import type { AuthSession } from './auth-session';
import { Session } from './session';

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

/** Who is signed in, as the screens see it. */
export class SessionStore {
  /** The latest session. It stays here when it is over, until the next one begins. */
  current = new Session();
  private state: AuthState = {
    session: null,
    isLoading: true,
    biometricAvailable: false,
    biometricEnabled: false,
    pendingBiometricEnablePromptRefreshToken: null,
  };
  private readonly listeners = new Set<() => void>();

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

  /** Begins a session; the one before is over. */
  begin(): Session {
    void this.current.end(() => Promise.resolve());
    this.current = new Session();
    return this.current;
  }

  /** Begins the session of a brand without members. */
  setSession(session: AuthSession): Promise<Session> {
    return this.signIn(session, () => [
      tokenManager.setToken(session.token),
      tokenManager.setRefreshToken(session.refreshToken),
    ]);
  }

  /** A member is never anonymous, whatever the token says. */
  setMemberSession({ token, refreshToken }: AuthSession): Promise<Session> {
    return this.signIn({ token, refreshToken, isAnonymous: false }, () => [
      tokenManager.setMemberToken(token),
      tokenManager.setMemberRefreshToken(refreshToken),
    ]);
  }

  private async signIn(session: AuthSession, storeTokens: () => Promise<unknown>[]): Promise<Session> {
    const begun = this.begin();
    await Promise.all(storeTokens());
    if (!begun.isOver) this.change({ session });
    return begun;
  }
}

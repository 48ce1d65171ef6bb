import { createContext, useContext, useEffect, useMemo, useSyncExternalStore, type PropsWithChildren } from 'react';
import { auth, type QuickSignInState } from '@/utils/account/auth';
import type { ChangePasswordOutcome } from '@/utils/account/change-password';
import { extractClientPermissions, type ClientPermissions } from '@/utils/credentials/jwt';

export interface AuthContextValue extends QuickSignInState {
  isAuthenticated: boolean;
  /** The stored session is still being read. */
  isLoading: boolean;
  isAnonymous: boolean;
  token: string | null;
  permissions: ClientPermissions;
  /** Takes over the data of a successful sign-in or registration. */
  signInMember(data: unknown): Promise<void>;
  /** Rejects when the tunnel could not be closed or the quick sign-in not revoked; the member then stays signed in. */
  signOut(): Promise<void>;
  /** For brands without members, as is all that follows. These reject with a text for the user. */
  signIn(username: string, password: string): Promise<void>;
  signInAnonymous(): Promise<void>;
  /** Turns an anonymous account into a named one. */
  upgrade(username: string, password: string): Promise<void>;
  signInBiometric(): Promise<void>;
  /** Resolves to whether quick sign-in has come to the wanted state. */
  toggleBiometric(enable: boolean): Promise<boolean>;
  changePassword(currentPassword: string, newPassword: string): Promise<ChangePasswordOutcome>;
  clearPendingBiometricEnablePrompt(): void;
  syncBiometricEnabledSnapshot(): Promise<void>;
}

export const getAuthHydrationSnapshot = () => auth.getHydration();

const AuthContext = createContext<AuthContextValue | null>(null);

export function AuthProvider({ children }: PropsWithChildren) {
  const { session, isLoading, biometricAvailable, biometricEnabled, pendingBiometricEnablePromptRefreshToken: offered } =
    useSyncExternalStore(auth.subscribe, auth.getState);
  const token = session?.token ?? null;
  const isAnonymous = session?.isAnonymous ?? false;
  useEffect(() => auth.start(), []);
  const permissions = useMemo(() => extractClientPermissions(token), [token]);
  const value = useMemo<AuthContextValue>(
    () => ({
      isAuthenticated: token !== null,
      isLoading,
      isAnonymous,
      token,
      permissions,
      biometricAvailable,
      biometricEnabled,
      pendingBiometricEnablePromptRefreshToken: offered,
      signInMember: auth.signInMember,
      signOut: auth.signOut,
      signIn: auth.signIn,
      signInAnonymous: auth.signInAnonymous,
      upgrade: auth.upgrade,
      signInBiometric: auth.signInBiometric,
      toggleBiometric: auth.toggleBiometric,
      changePassword: auth.changePassword,
      clearPendingBiometricEnablePrompt: auth.clearPendingBiometricEnablePrompt,
      syncBiometricEnabledSnapshot: auth.syncBiometricEnabledSnapshot,
    }),
    [token, isAnonymous, isLoading, permissions, biometricAvailable, biometricEnabled, offered],
  );
  return <AuthContext.Provider value={value}>{children}</AuthContext.Provider>;
}

export function useAuth(): AuthContextValue {
  const value = useContext(AuthContext);
  if (!value) throw new Error('useAuth must be used within an AuthProvider');
  return value;
}

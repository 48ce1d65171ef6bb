import { createContext, useContext, useEffect, useMemo, useSyncExternalStore, type PropsWithChildren } from 'react';
import { auth, passwordLane, type PasswordLane } from '@/utils/auth';
import { extractClientPermissions, type ClientPermissions } from '@/utils/jwt';

export interface AuthContextValue extends PasswordLane {
  isAuthenticated: boolean;
  /** The stored session is still being read. */
  isLoading: boolean;
  isAnonymous: boolean;
  token: string | null;
  permissions: ClientPermissions;
  /** Takes over the data of a successful sign-in or registration. */
  signInMember(data: unknown): Promise<void>;
  /** Rejects when the tunnel could not be closed; the member then stays signed in. */
  signOut(): Promise<void>;
}

export const getAuthHydrationSnapshot = () => auth.getHydration();

const AuthContext = createContext<AuthContextValue | null>(null);

export function AuthProvider({ children }: PropsWithChildren) {
  const { token, isLoading } = useSyncExternalStore(auth.subscribe, auth.getState);
  useEffect(() => auth.start(), []);
  const permissions = useMemo(() => extractClientPermissions(token), [token]);
  const value = useMemo<AuthContextValue>(
    () => ({
      ...passwordLane,
      isAuthenticated: token !== null,
      isLoading,
      isAnonymous: false,
      token,
      permissions,
      signInMember: auth.signInMember,
      signOut: auth.signOut,
    }),
    [token, isLoading, permissions],
  );
  return <AuthContext.Provider value={value}>{children}</AuthContext.Provider>;
}

export function useAuth(): AuthContextValue {
  const value = useContext(AuthContext);
  if (!value) throw new Error('useAuth must be used within an AuthProvider');
  return value;
}

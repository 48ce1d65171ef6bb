import { createContext, useContext, useEffect, useMemo, useSyncExternalStore, type PropsWithChildren } from 'react';
import { auth, quickSignIn, type QuickSignIn } from '@/utils/account/auth';
import { extractClientPermissions, type ClientPermissions } from '@/utils/credentials/jwt';

export interface AuthContextValue extends QuickSignIn {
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
  /** For brands without members, as are the next two. They reject with a text for the user. */
  signIn(username: string, password: string): Promise<void>;
  signInAnonymous(): Promise<void>;
  /** Turns an anonymous account into a named one. */
  upgrade(username: string, password: string): Promise<void>;
}

export const getAuthHydrationSnapshot = () => auth.getHydration();

const AuthContext = createContext<AuthContextValue | null>(null);

export function AuthProvider({ children }: PropsWithChildren) {
  const { session, isLoading } = useSyncExternalStore(auth.subscribe, auth.getState);
  const token = session?.token ?? null;
  const isAnonymous = session?.isAnonymous ?? false;
  useEffect(() => auth.start(), []);
  const permissions = useMemo(() => extractClientPermissions(token), [token]);
  const value = useMemo<AuthContextValue>(
    () => ({
      ...quickSignIn,
      isAuthenticated: token !== null,
      isLoading,
      isAnonymous,
      token,
      permissions,
      signInMember: auth.signInMember,
      signOut: auth.signOut,
      signIn: auth.signIn,
      signInAnonymous: auth.signInAnonymous,
      upgrade: auth.upgrade,
    }),
    [token, isAnonymous, isLoading, permissions],
  );
  return <AuthContext.Provider value={value}>{children}</AuthContext.Provider>;
}

export function useAuth(): AuthContextValue {
  const value = useContext(AuthContext);
  if (!value) throw new Error('useAuth must be used within an AuthProvider');
  return value;
}

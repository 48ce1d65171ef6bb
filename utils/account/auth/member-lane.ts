import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logoutMember } from '@/utils/member-api';
import type { SessionEndReason } from './end-marker';
import type { EndSession, Lane } from './lane';
import { signIn } from './legacy/sign-in';
import type { SessionStore } from './session-store';

async function logOut(): Promise<void> {
  // A token that cannot be read is none.
  const reads = [tokenManager.getMemberToken(), tokenManager.getMemberRefreshToken()];
  const [token, refreshToken] = await Promise.all(reads.map((read) => read.catch(() => null)));
  const deviceId = await getDeviceFingerprint();
  if (token) await logoutMember(token, deviceId, refreshToken);
}

/** A member's tokens are renewed by the calls that need them, so an expiry is the end of the session. */
export class MemberLane implements Lane {
  readonly restoresOffline = true;

  constructor(
    private readonly store: SessionStore,
    private readonly endSession: EndSession,
  ) {}

  async restore(): Promise<void> {
    const reading = Promise.all([tokenManager.getMemberToken(), tokenManager.getMemberRefreshToken()]);
    // Drops what is left of an account from before the member service. The store works in order, so the reads are first.
    void tokenManager.clearToken();
    const epoch = tokenManager.getMutationEpoch('member');
    const [token, refreshToken] = await reading;
    // A sign-in or a revocation may have overtaken the reading.
    if (!token || !tokenManager.isMutationEpoch(epoch, 'member')) return;
    this.store.change({ session: { token, refreshToken, isAnonymous: false } });
  }

  async renewOrEnd(notice: SessionEndReason | null): Promise<void> {
    const { current } = this.store;
    // Who gives the notice has found no token, or has dropped them. One that is there by now belongs to a later sign-in.
    const token = await tokenManager.getMemberToken().catch(() => null);
    if (!token && !current.isOver) await this.endSession(notice ?? 'token_expired_missing_refresh_token');
  }

  signOut(leave: (logOut: () => Promise<void>) => Promise<void>): Promise<void> {
    return leave(logOut);
  }

  readonly signIn = (username: string, password: string) => signIn(this.store, username, password);
  readonly signInAnonymous = () => Promise.reject(new Error('此帐号已改用注册登入，请使用登入或注册'));
  readonly signInBiometric = () => Promise.reject(new Error('快速登入已失效，請重新登入'));
  readonly changePassword = () => Promise.resolve({ kind: 'not_supported' } as const);
}

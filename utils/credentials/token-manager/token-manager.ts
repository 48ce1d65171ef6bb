import { devConsole } from '@/platform/console';
import { BRAND_FEATURES } from '@/utils/brand';
import { isExpired } from './expiry';
import { readToken, storeRefused, writeToken, type TokenKey } from './token-store';

export type TokenLane = 'legacy' | 'member';

interface TokenWriteOptions {
  /** Set by a background refresh: the write counts only while the lane's epoch is still this one. */
  expectedEpoch?: number;
}

type TokenExpiredListener = (reason?: string) => void;

/**
 * The session's tokens, in two lanes. Sign-in, sign-out and clearing raise the lane's epoch, and
 * a refresh writes with the epoch that it started from, so a late refresh never replaces newer tokens.
 *
 * Epoch checks and changes in memory come before the first wait of every operation.
 */
export class TokenManager {
  private cachedToken: string | null = null;
  private isInitialized = false;
  private initPromise: Promise<void> | null = null;
  private expiredNotificationToken: string | null = null;
  private readonly mutationEpochs: Record<TokenLane, number> = { legacy: 0, member: 0 };
  private readonly onTokenExpiredCallbacks: TokenExpiredListener[] = [];

  getMutationEpoch(lane: TokenLane): number {
    return this.mutationEpochs[lane];
  }

  isMutationEpoch(epoch: number, lane: TokenLane): boolean {
    return this.mutationEpochs[lane] === epoch;
  }

  canWrite(lane: TokenLane, options: TokenWriteOptions = {}): boolean {
    return options.expectedEpoch === undefined || this.isMutationEpoch(options.expectedEpoch, lane);
  }

  bumpMutationEpoch(lane: TokenLane): void {
    this.mutationEpochs[lane] += 1;
    this.expiredNotificationToken = null;
  }

  /** Reads the legacy access token once. Rejects when the store cannot be read; the next call tries again. */
  initialize(): Promise<void> {
    if (this.isInitialized) return Promise.resolve();
    this.initPromise ??= this.load().finally(() => {
      this.initPromise = null;
    });
    return this.initPromise;
  }

  private async load(): Promise<void> {
    const token = await readToken('auth_token');
    // A token that was set during the read is newer than what the read found.
    if (this.isInitialized) return;
    this.isInitialized = true;
    this.cachedToken = token;
    this.reportIfExpired('Token 已过期，保留 session 並通知續期');
  }

  /**
   * The legacy access token. An expired one is reported to the listeners and still returned. One that cannot be read
   * is none for now: whoever would end a session for want of it asks `initialize` first.
   */
  async getToken(): Promise<string | null> {
    storeRefused();
    if (this.isInitialized) this.reportIfExpired('缓存的 token 已过期，保留 session 並通知續期');
    else await this.initialize().catch((error: unknown) => devConsole.error('初始化 token 失败:', error));
    return this.cachedToken;
  }

  getTokenSync(): string | null {
    return this.cachedToken;
  }

  async setToken(token: string | null, options: TokenWriteOptions = {}): Promise<boolean> {
    if (!this.canWrite('legacy', options)) return false;
    if (options.expectedEpoch === undefined) this.bumpMutationEpoch('legacy');
    this.cachedToken = token || null;
    this.isInitialized = true;
    this.expiredNotificationToken = null;
    await writeToken('auth_token', token);
    return true;
  }

  /** Rejects when the store cannot be read. */
  getRefreshToken(): Promise<string | null> {
    return readToken('refresh_token');
  }

  /** Storing a refresh token leaves the epoch alone, as it follows the access token's write; clearing raises it. */
  async setRefreshToken(token: string | null, options: TokenWriteOptions = {}): Promise<boolean> {
    if (!this.canWrite('legacy', options)) return false;
    if (options.expectedEpoch === undefined && token === null) this.bumpMutationEpoch('legacy');
    await writeToken('refresh_token', token);
    return true;
  }

  clearRefreshToken(): Promise<boolean> {
    return this.setRefreshToken(null);
  }

  /** Signs the legacy lane out, and stops refreshes of both lanes. */
  async clearToken(): Promise<void> {
    this.bumpMutationEpoch('member');
    // Both deletes start before the first wait, so that a sign-in meanwhile keeps its tokens.
    await Promise.all([this.setToken(null), this.clearRefreshToken()]);
  }

  /** The access token of the lane that the brand uses, for calls that can do without. One that cannot be read is none. */
  async getBearerToken(): Promise<string | null> {
    if (!BRAND_FEATURES.memberAuthEnabled) return this.getToken();
    return this.getMemberToken().catch(() => null);
  }

  /** Rejects when the store cannot be read. */
  getMemberToken(): Promise<string | null> {
    return readToken('member_token');
  }

  setMemberToken(token: string | null, options?: TokenWriteOptions): Promise<boolean> {
    return this.writeMember('member_token', token, options);
  }

  /** Rejects when the store cannot be read. */
  getMemberRefreshToken(): Promise<string | null> {
    return readToken('member_refresh_token');
  }

  setMemberRefreshToken(token: string | null, options?: TokenWriteOptions): Promise<boolean> {
    return this.writeMember('member_refresh_token', token, options);
  }

  private async writeMember(key: TokenKey, token: string | null, options: TokenWriteOptions = {}): Promise<boolean> {
    if (!this.canWrite('member', options)) return false;
    if (options.expectedEpoch === undefined) this.bumpMutationEpoch('member');
    await writeToken(key, token);
    return true;
  }

  /** Signs the member lane out, and stops refreshes of both lanes. */
  async clearMemberToken(): Promise<void> {
    this.bumpMutationEpoch('legacy');
    await Promise.all([this.setMemberToken(null), this.setMemberRefreshToken(null)]);
  }

  /** Returns what removes the listener again. */
  onTokenExpired(listener: TokenExpiredListener): () => void {
    this.onTokenExpiredCallbacks.push(listener);
    let subscribed = true;
    return () => {
      const at = this.onTokenExpiredCallbacks.indexOf(listener);
      if (subscribed && at >= 0) this.onTokenExpiredCallbacks.splice(at, 1);
      subscribed = false;
    };
  }

  notifyTokenExpired(reason?: string): void {
    for (const listener of [...this.onTokenExpiredCallbacks]) {
      try {
        listener(reason);
      } catch (error) {
        devConsole.error('Token 过期回调执行失败:', error);
      }
    }
  }

  notifyTokenExpiredOnce(token: string): void {
    if (token === this.expiredNotificationToken) return;
    this.expiredNotificationToken = token;
    this.notifyTokenExpired();
  }

  /** Ends the session and tells the listeners why. */
  async clearTokenAndNotify(reason?: string): Promise<void> {
    await Promise.all([BRAND_FEATURES.memberAuthEnabled && this.clearMemberToken(), this.clearToken()]);
    this.notifyTokenExpired(reason);
  }

  private reportIfExpired(line: string): void {
    if (!this.cachedToken || !isExpired(this.cachedToken, Date.now())) return;
    devConsole.log(line);
    this.notifyTokenExpiredOnce(this.cachedToken);
  }
}

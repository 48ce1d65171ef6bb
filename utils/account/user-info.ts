import { devConsole } from '@/platform/console';
import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asRecord, asTextOrNumber, type JsonRecord } from '@/utils/common/check';
import { getUserIdFromToken } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';

export { getUserIdFromToken };

const CACHE_TTL_MS = 300_000;

/** Finds the user's id on a brand without member sign-in, also when the access token does not name it. */
export class UserInfoManager {
  private cachedUserInfo: JsonRecord | null = null;
  private cacheTimestamp = 0;
  /** The access token to which the cache belongs. */
  private lastToken: string | null = null;

  /** Never rejects. */
  async getUserId(): Promise<number | null> {
    try {
      const token = await tokenManager.getToken();
      if (!token || token !== this.lastToken) this.clearCache();
      if (!token) return null;
      this.lastToken = token;
      return getUserIdFromToken(token) || Number(asTextOrNumber((await this.getUserInfo())?.['id'])) || null;
    } catch (error) {
      devConsole.error('获取用户ID失败:', error);
      return null;
    }
  }

  /** Never rejects: when the request fails, an older record serves. */
  async getUserInfo(): Promise<JsonRecord | null> {
    const now = Date.now();
    if (this.cachedUserInfo && now - this.cacheTimestamp < CACHE_TTL_MS) return this.cachedUserInfo;
    const { lastToken } = this;
    try {
      const userInfo = asRecord(await apiFetch(apiRoutes[ROUTE_KEYS.userInfoRoute]));
      if (this.lastToken === lastToken) {
        this.cachedUserInfo = userInfo;
        this.cacheTimestamp = now;
      }
      return userInfo;
    } catch (error) {
      devConsole.error('获取用户信息失败:', error);
      return this.lastToken === lastToken ? this.cachedUserInfo : null;
    }
  }

  clearCache(): void {
    this.cachedUserInfo = null;
    this.cacheTimestamp = 0;
    this.lastToken = null;
  }
}

export const userInfoManager = new UserInfoManager();

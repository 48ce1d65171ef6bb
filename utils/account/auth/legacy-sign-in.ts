/*
 * Gets sessions for brands without members, by a free trial or by turning a trial into an account.
 * Each way sends its request, draws a session from the reply and hands it to the store, which is
 * the caller's. What the user starts rejects with a text to show, while the automatic trial only
 * logs its failures.
 */
import { ApiError, apiFetch, type ApiRequest } from '@/utils/api-interceptor';
import { brandPayloadKey } from '@/utils/backend/fetch';
import { apiRoutes, currentBrand, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, errorMessage } from '@/utils/common/check';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { tokenManager } from '@/utils/credentials/token-manager';
import { sessionOfReply, type AuthSession } from './session';
import type { SessionStore } from './session-store';

/**
 * Built anew on each call, so it names the brand that is current then.
 */
export const brandPayload = () => ({ [brandPayloadKey]: currentBrand() });

async function askAnonymously(options?: ApiRequest): Promise<unknown> {
  const body = { ...brandPayload(), deviceFingerprint: await getDeviceFingerprint(), platform: 'android' };
  return apiFetch(apiRoutes[ROUTE_KEYS.anonymousLoginRoute], body, options);
}

/** Rejects with a text for the user: the backend's own, else one of these. */
export async function sessionOf(reply: Promise<unknown>, texts: { refused: string; noToken: string }): Promise<AuthSession> {
  // Only errors of the backend are reworded, and an empty message gives way to `refused`. Others,
  // such as a lost connection, pass through unchanged.
  const data = await reply.catch((cause: unknown) => {
    throw cause instanceof ApiError ? new Error(cause.msg || texts.refused, { cause }) : cause;
  });
  const session = sessionOfReply(data);
  if (!session) throw new Error(texts.noToken);
  return session;
}

export async function signInAnonymous(store: SessionStore): Promise<void> {
  if (BRAND_FEATURES.memberAuthEnabled) throw new Error('此帐号已改用注册登入，请使用登入或注册');
  if (!BRAND_FEATURES.enableFreeTrial) throw new Error('此品牌不支援匿名試用');
  // Comes after both checks, so a brand that is refused keeps its tokens.
  await tokenManager.clearToken();
  const texts = { refused: '匿名登入失敗，請稍後再試', noToken: '匿名登入失敗，未取得 token' };
  // The flag is set by hand and overrides what the token claims.
  await store.setSession({ ...(await sessionOf(askAnonymously(), texts)), isAnonymous: true });
}

export async function upgrade(store: SessionStore, username: string, password: string): Promise<void> {
  if (!BRAND_FEATURES.enableAnonymousUpgrade) throw new Error('此品牌不支援自助建立帳號，請聯繫管理員');
  const credentials = { username: username.trim(), password: password.trim() };
  const reply = apiFetch(apiRoutes[ROUTE_KEYS.accountUpgradeRoute], credentials, { method: 'PUT' });
  const session = await sessionOf(reply, { refused: '升級失敗，請稍後再試', noToken: '升級失敗，未取得 token' });
  // An upgraded session counts as an account even if the new token still claims to be anonymous.
  await store.setSession({ ...session, isAnonymous: false });
}

/** Begins the free trial of a brand that has one and no members. Never rejects: without it the sign-in shows. */
export async function autoSignInAnonymous(store: SessionStore): Promise<void> {
  if (BRAND_FEATURES.memberAuthEnabled || !BRAND_FEATURES.enableFreeTrial) return;
  // Remembered before the request. If the count differs afterwards, the late trial is dropped
  // rather than put over a newer sign-in.
  const { signIns } = store;
  try {
    const data = await askAnonymously({ silent: true });
    const session = sessionOfReply(data);
    if (!session) return console.warn('[Auth] 匿名登入未回傳 token');
    if (store.signIns !== signIns) return;
    // The reply's `user.isAnonymous` decides here, not the token: `false` stays false, and a
    // missing user or field counts as true.
    await store.setSession({ ...session, isAnonymous: Boolean(asRecord(asRecord(data)?.['user'])?.['isAnonymous'] ?? true) });
    console.log('[Auth] 匿名自動登入成功');
  } catch (error) {
    console.warn('[Auth] 匿名自動登入失敗（將顯示登入頁面）:', errorMessage(error));
  }
}

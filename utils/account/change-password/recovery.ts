import type {
  DeviceQuickLoginCredential,
  DeviceQuickLoginRedeemResult,
  QuickLoginRedeemError,
} from '@/utils/account/quick-login';
import type { TokenPair } from '@/utils/token-refresh';

export type QuickLoginRecoveryResult =
  | ({ status: 'recovered'; reason: 'recovered' | 'recovered_credential_revoked' } & TokenPair)
  | { status: 'failed'; reason: 'rejected' | 'unsupported' | 'uncertain' | 'store_rejected' }
  | { status: 'unavailable'; reason: 'unavailable' };

/** None of these may wait for a refresh of the tokens: the recovery runs in the place of one. */
export interface QuickLoginRecoveryEnvironment {
  isQuickLoginEnabled(): Promise<boolean | null>;
  waitForPendingMigration(): Promise<void>;
  hasDeviceCredential(): Promise<boolean>;
  /** Has the user unlock the phone. */
  readDeviceCredential(): Promise<DeviceQuickLoginCredential | null>;
  redeemOnce(credential: DeviceQuickLoginCredential): Promise<DeviceQuickLoginRedeemResult>;
  redeemErrorKind(error: unknown): QuickLoginRedeemError['kind'];
  storeRotatedCredential(credential: DeviceQuickLoginCredential): Promise<void>;
  revokeCredential(credential: DeviceQuickLoginCredential, accessToken: string): Promise<unknown>;
  disableQuickLogin(): Promise<void>;
  storeTokens(pair: TokenPair, epoch: number): Promise<boolean>;
}

async function findCredential(env: QuickLoginRecoveryEnvironment): Promise<DeviceQuickLoginCredential | null> {
  const isEnabled = await env.isQuickLoginEnabled();
  await env.waitForPendingMigration();
  return isEnabled && (await env.hasDeviceCredential()) ? env.readDeviceCredential() : null;
}

/** Resolves to whether the successor is kept; one that is not must not stay alive. */
async function keepSuccessor(env: QuickLoginRecoveryEnvironment, { credential, token }: DeviceQuickLoginRedeemResult) {
  try {
    await env.storeRotatedCredential(credential);
    return true;
  } catch {
    await env.revokeCredential(credential, token).catch(() => undefined);
    await env.disableQuickLogin().catch(() => undefined);
    return false;
  }
}

/** Gets the fresh sign-in that the backend wants before a change of password, by the device's credential. Never rejects. */
export async function recoverViaQuickLogin(
  env: QuickLoginRecoveryEnvironment,
  epoch: number,
): Promise<QuickLoginRecoveryResult> {
  const credential = await findCredential(env).catch(() => null);
  if (!credential) return { status: 'unavailable', reason: 'unavailable' };
  let redeemed: DeviceQuickLoginRedeemResult;
  try {
    redeemed = await env.redeemOnce(credential);
  } catch (error) {
    const kind = env.redeemErrorKind(error);
    if (kind !== 'final') return { status: 'failed', reason: kind === 'unsupported' ? kind : 'uncertain' };
    await env.disableQuickLogin().catch(() => undefined);
    return { status: 'failed', reason: 'rejected' };
  }
  const reason = (await keepSuccessor(env, redeemed)) ? 'recovered' : 'recovered_credential_revoked';
  const pair = { token: redeemed.token, refreshToken: redeemed.refreshToken };
  const isStored = await env.storeTokens(pair, epoch).catch(() => false);
  return isStored ? { status: 'recovered', reason, ...pair } : { status: 'failed', reason: 'store_rejected' };
}

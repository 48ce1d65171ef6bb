/*
 * Exchanges a device credential at the backend for a token pair and the credential's successor.
 * The credential is checked locally before it is posted; the answer then becomes either a result
 * or an error whose kind tells the caller what the credential is still worth. A doubtful outcome
 * counts as transient, because dropping a credential that still works would cost the user quick
 * sign-in.
 */
import { apiUrl } from '@/utils/backend/fetch';
import { asFiniteNumber, asText } from '@/utils/common/check';
import type { TokenPair } from '@/utils/token-refresh';
import { credentialOfReply, parseDeviceQuickLoginCredential, type DeviceQuickLoginCredential } from './credential';
import { post, type Answer } from './request';

const REDEEM_PATH = '/api/auth/quick-login/redeem';

export interface DeviceQuickLoginRedeemResult extends TokenPair {
  expiresIn: number;
  /** The successor of the one that was redeemed. */
  credential: DeviceQuickLoginCredential;
}

export class QuickLoginRedeemError extends Error {
  override readonly name = 'QuickLoginRedeemError';

  constructor(
    /** After "final" the credential is dead. After "transient" nobody knows, so it is kept. */
    readonly kind: 'final' | 'transient' | 'unsupported',
    readonly errorCode?: string,
    message = '快速登入暫時無法完成',
  ) {
    super(message);
  }
}

function refusalOf({ status, envelope, data, isUnsupported }: Answer): QuickLoginRedeemError {
  if (isUnsupported) return new QuickLoginRedeemError('unsupported');
  const errorCode = asText(data?.['errorCode']) ?? undefined;
  // A reply with HTTP status 200 and code 401 in its envelope counts as well.
  const isUnauthorized = status === 401 || envelope?.['code'] === 401;
  // It takes both: a 401 with another code, or QUICK_LOGIN_REPLAY under a 500, stays transient.
  const isDead = isUnauthorized && (errorCode === 'QUICK_LOGIN_INVALID' || errorCode === 'QUICK_LOGIN_REPLAY');
  if (!isDead) return new QuickLoginRedeemError('transient', errorCode);
  // Only undefined brings in the constructor's default message; null would replace it.
  return new QuickLoginRedeemError('final', errorCode, asText(envelope?.['msg']) ?? undefined);
}

function resultOf({ data }: Answer, redeemed: DeviceQuickLoginCredential): DeviceQuickLoginRedeemResult {
  const token = asText(data?.['token']);
  const refreshToken = asText(data?.['refreshToken']);
  const expiresIn = asFiniteNumber(data?.['expiresIn']);
  const credential = credentialOfReply(data?.['credential'], redeemed);
  // After generation 4, a reply with 5 or 7 passes, while 4 or 3 does not.
  const isSuccessor = credential?.credentialId === redeemed.credentialId && credential.generation > redeemed.generation;
  // The comparison with null lets an expiresIn of 0 through.
  if (!token || !refreshToken || expiresIn === null || !isSuccessor) throw new QuickLoginRedeemError('transient');
  return { token, refreshToken, expiresIn, credential };
}

/** Trades the credential for a session; with `singleHost` no second origin is tried. Rejects only with its own error. */
export async function redeemDeviceQuickLoginCredential(
  credential: DeviceQuickLoginCredential,
  { singleHost = false } = {},
): Promise<DeviceQuickLoginRedeemResult> {
  if (!parseDeviceQuickLoginCredential(credential)) throw new QuickLoginRedeemError('final', 'QUICK_LOGIN_INVALID');
  const { credentialId, secret, deviceId, platform } = credential;
  const target = singleHost ? apiUrl(REDEEM_PATH) : REDEEM_PATH;
  // Without a reply, the backend may or may not have redeemed the credential.
  const answer = await post(target, { credentialId, secret, deviceId, platform }).catch(() => {
    throw new QuickLoginRedeemError('transient');
  });
  if (!answer.isSuccess) throw refusalOf(answer);
  return resultOf(answer, credential);
}

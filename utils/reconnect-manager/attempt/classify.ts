import { extractNativeErrorReason, extractVpnConsentFailure } from '@/utils/tunnel/native-error';
import type { VpnConsentMeta } from '../types';

const TLS_REFUSAL =
  /handshake[ _]failure|tls handshake error|bad record mac|unexpected eof|alert|connection reset|econnreset/i;
const CUT_OFF = /eof|broken pipe/i;
const DURING_HANDSHAKE = /client ?hello|certificate/i;

/** Whether a failure looks like a network that blocks the node's server name. */
export const isSniBlockSignature = (message: string): boolean =>
  TLS_REFUSAL.test(message) || (CUT_OFF.test(message) && DURING_HANDSHAKE.test(message));

/** Null unless the engine failed for want of the user's consent. */
export function extractVpnConsentMeta(error: unknown): VpnConsentMeta | null {
  const native = extractNativeErrorReason(error);
  if (native.errorReason !== 'vpn_consent_required') return null;
  const { reasonSource } = extractVpnConsentFailure(error);
  const isSelfRouted = reasonSource === 'legacy_native_self_routed_guard';
  return {
    ...native,
    consentDecision: native.consentDecision || (isSelfRouted ? 'legacy_native_self_routed' : ''),
    consentReasonSource: reasonSource,
  };
}

import { FACEBOOK_CDN_DOMAIN, WHATSAPP_HOSTS } from '@/settings/messaging';
import { deriveWhatsappFailurePhase } from './marker-fields';
import type { ReachProbeResult } from './probe';

/** A signalling host speaks no ordinary HTTPS, so a broken handshake there says nothing about the way to it. */
export const METHOD_INVALID = 'generic_tls_probe_invalid_for_signaling_endpoint_candidate';

const { signaling, service, chat, media, staticContent, cdn, graphApi } = WHATSAPP_HOSTS;
const SIGNALING_HOSTS: readonly string[] = [signaling, service, chat];
const HTTPS_HOSTS: readonly string[] = [media, staticContent, cdn, graphApi];

export function deriveWhatsappEndpointKind(host: string): 'signaling' | 'https' | 'unknown' {
  const name = host.toLowerCase();
  if (SIGNALING_HOSTS.includes(name) || name.endsWith(`.${signaling}`)) return 'signaling';
  return HTTPS_HOSTS.includes(name) || name.endsWith(`.${FACEBOOK_CDN_DOMAIN}`) ? 'https' : 'unknown';
}

function signalingValidity(result: ReachProbeResult): string {
  if (result.httpCode > 0) return 'tls_handshake_unexpectedly_completed';
  const brokeOff = ['tls', 'tcp_connect', 'connect'].includes(deriveWhatsappFailurePhase(result));
  return brokeOff ? METHOD_INVALID : 'inconclusive_non_tls_failure';
}

/** For the main signalling host only. */
export function deriveWhatsappSignalingProbeValidity(result: ReachProbeResult): string | undefined {
  return result.host === signaling ? signalingValidity(result) : undefined;
}

/** What a request for a page can prove about this endpoint. */
export function deriveWhatsappProbeMethodValidity(result: ReachProbeResult): string {
  const kind = deriveWhatsappEndpointKind(result.host);
  if (kind === 'signaling') return signalingValidity(result);
  if (kind === 'unknown') return 'not_classified';
  return result.httpCode > 0 ? 'https_probe_reached' : 'https_probe_zero_unexpected_client_side_artifact_candidate';
}

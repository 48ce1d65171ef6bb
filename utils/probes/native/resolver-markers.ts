import { WHATSAPP_NETWORK_DOMAIN } from '@/settings/messaging';
import { fireMarker, getLastA1DomainResolverSnapshot } from '@/utils/fire-marker';
import { exitFields } from './marker-fields';

const NO_SNAPSHOT = 'cache_miss';
/** The script side never sees the engine's own look-ups. */
const UNSEEN = 'unknown_ts_blind';

/** How the running profile means to resolve names, which is not proof that it does. */
function resolverIntent() {
  const resolver = getLastA1DomainResolverSnapshot();
  const routing = resolver?.ruleRouting ?? NO_SNAPSHOT;
  return {
    resolved_via: routing.includes('proxy') ? 'a1_doh_over_tunnel_detour_proxy' : routing,
    a1_doh_resolver_intent: resolver?.dohServerIp ?? NO_SNAPSHOT,
    a1_marker_fired: resolver ? true : NO_SNAPSHOT,
    leaked_plaintext_doh: UNSEEN,
  };
}

export async function emitWhatsappA1DohMarker(): Promise<void> {
  fireMarker('sprint-wa-doh-resolver', {
    domain: WHATSAPP_NETWORK_DOMAIN,
    ...resolverIntent(),
    rcode: UNSEEN,
    ...exitFields(),
    claim_boundary: 'a1_doh_config_intent_whatsapp_not_resolver_leak_verdict',
  });
}

export async function emitGoogleA1DohMarker(): Promise<void> {
  fireMarker('sprint-yt-doh-leak', {
    domain: 'google_family',
    ...resolverIntent(),
    ...exitFields(),
    claim_boundary: 'a1_doh_config_intent_google_not_zero_leak_verdict',
  });
}

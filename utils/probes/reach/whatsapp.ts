import { WHATSAPP_HOSTS } from '@/settings/messaging';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import {
  readExitAxis,
  readWhatsappSocketAttrib,
  readWhatsappSocketPhase,
  type ExitAxis,
  type WhatsappSocketPhase,
} from '@/utils/probes/native';
import type { ReachSite } from '@/utils/routing/content-reach';
import { probeInTurns, sampleReachSites, type ReachBatchOptions } from './batch';
import { CONTENT_REACH_MARKER, contentReachFields, endpointFields, outcomeFields } from './marker-fields';
import type { ReachProbeResult } from './probe';
import {
  deriveWhatsappEndpointKind,
  deriveWhatsappProbeMethodValidity,
  deriveWhatsappSignalingProbeValidity,
  METHOD_INVALID,
} from './whatsapp-validity';

const WHATSAPP_REACH_ENDPOINTS: readonly ReachSite[] = [
  { label: 'wa-g', host: WHATSAPP_HOSTS.signaling, expectedBlocked: false },
  { label: 'wa-static', host: WHATSAPP_HOSTS.staticContent, expectedBlocked: false },
  { label: 'wa-mmg', host: WHATSAPP_HOSTS.media, expectedBlocked: false },
  { label: 'wa-graph', host: WHATSAPP_HOSTS.graphApi, expectedBlocked: false },
];
const WHATSAPP_CHAT_DNS_ENDPOINTS: readonly ReachSite[] = [
  { label: 'wa-chat-g', host: WHATSAPP_HOSTS.signaling, expectedBlocked: false },
  { label: 'wa-chat-e', host: WHATSAPP_HOSTS.chatEdge, expectedBlocked: false },
];
const NO_NATIVE = 'native_unavailable';
const UNSEEN = 'unknown_ts_blind';

async function reportEndpoint(result: ReachProbeResult, exit: ExitAxis): Promise<void> {
  fireMarker(CONTENT_REACH_MARKER, {
    probe_type: 'whatsapp_endpoint',
    ...contentReachFields(result, exit),
    walled_status_observed: result.httpCode > 0 ? 'reached' : result.walledStatus,
    claim_boundary: 'transport_reach_not_app_usability',
  });
  const sockets = await readWhatsappSocketAttrib();
  const leg = sockets.socket_chosen_leg;
  fireMarker('sprint48-whatsapp-endpoint-outcome', {
    ...endpointFields(result, exit),
    outbound_chosen: 'proxy',
    ip_protocol: 'unknown',
    via_direct: false,
    mitigation_scope: 'doh_suffix_only',
    ...sockets,
    socket_attrib_source: sockets.socket_attrib_coverage_pct > 0 ? 'socket_measured_dest' : NO_NATIVE,
    outbound_leg_tag: leg === NO_NATIVE ? 'libbox_rpc_unavailable_deferred' : leg,
    signaling_probe_validity: deriveWhatsappSignalingProbeValidity(result),
    endpoint_kind: deriveWhatsappEndpointKind(result.host),
    probe_method_validity: deriveWhatsappProbeMethodValidity(result),
  });
}

function logSummary(results: readonly ReachProbeResult[]): void {
  const valid = results.filter((result) => deriveWhatsappSignalingProbeValidity(result) !== METHOD_INVALID);
  const pass = valid.filter(({ httpCode }) => httpCode > 0).length;
  const fail = valid.length - pass;
  logApp(fail > 0 ? 'warn' : 'info', '[WhatsAppReachProbe] summary', {
    pass,
    fail,
    total: valid.length,
    method_invalid: results.length - valid.length,
    observed_total: results.length,
  });
}

export async function runWhatsappReachBatch({ sampleN }: ReachBatchOptions = {}): Promise<void> {
  const exit = readExitAxis();
  const sites = sampleReachSites(WHATSAPP_REACH_ENDPOINTS, sampleN);
  logSummary(await probeInTurns(sites, { name: 'whatsapp', onResult: (result) => reportEndpoint(result, exit) }));
}

function reportChatHost(result: ReachProbeResult, exit: ExitAxis, phases: WhatsappSocketPhase): void {
  const { wa_dial_ip_class, snapshot_reason, ...counts } = phases;
  fireMarker('sprint-wa-chat-dns', {
    domain: result.host,
    ...outcomeFields(result, exit),
    resolved_ip_class_or_empty: wa_dial_ip_class,
    dns_class: result.dnsResolutionClass,
    CNAME_chain_present: UNSEEN,
    rcode: result.dnsResolutionClass,
    resolver_path: 'a1_doh_suffix_over_tunnel',
    fakeip_allocation: UNSEEN,
    native_resolver_intervened: UNSEEN,
    uid_app: 'whatsapp_probe_self',
    rule_hit: 'doh_suffix_whatsapp_net',
    final_dial_ip_class: wa_dial_ip_class,
    outbound_chosen: 'proxy',
    connect_outcome: result.httpCode > 0 ? 'reached' : result.failmode,
    ...counts,
    wa_phase_errno_split: 'unavailable_passive_stream',
    wa_phase_snapshot_reason: snapshot_reason,
    attribution_source: 'ts_probe_plus_native_passive_phase',
    claim_boundary: 'chat_endpoint_passive_observable_phase_not_full_socket_split',
  });
}

/** Reports whether the chat hosts resolve and answer, beside what the engine saw of the app's own sockets. */
export async function runWhatsappChatDnsBatch(): Promise<void> {
  const exit = readExitAxis();
  const results = await probeInTurns(WHATSAPP_CHAT_DNS_ENDPOINTS, { name: 'wa_chat_dns' });
  const phases = await readWhatsappSocketPhase();
  for (const { label } of WHATSAPP_CHAT_DNS_ENDPOINTS) {
    const result = results.find((one) => one.label === label);
    if (result) reportChatHost(result, exit, phases);
  }
}

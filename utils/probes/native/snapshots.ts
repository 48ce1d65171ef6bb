import { boxModule, type BoxModule } from '@/platform/native-modules';
import { asFiniteNumber, asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { LATE, within } from '@/utils/common/deadline';

type SnapshotOperation = Extract<keyof BoxModule, `get${string}Snapshot`>;

const DEADLINE_MS = 3_000;
const NO_COUNT = -1;
const TEXT_LIMIT = 48;
const UNAVAILABLE = 'native_unavailable';

/** What the engine has counted. Null when it cannot be asked or is silent; an answer of nothing is an empty snapshot. */
export async function readNativeSnapshot(operation: SnapshotOperation): Promise<JsonRecord | null> {
  try {
    const box = boxModule();
    if (!box?.[operation]) return null;
    const answer = await within(box[operation](), DEADLINE_MS, LATE);
    return answer === LATE ? null : (asRecord(answer) ?? {});
  } catch {
    return null;
  }
}

/** What stands for a text that the engine left out, and for one that it could not be asked for. */
type TextDefaults = readonly [absent: string, unavailable: string];

const UNKNOWN_TEXT: TextDefaults = ['unknown', 'unknown'];
const ERRNO: TextDefaults = ['unavailable_passive_stream', UNAVAILABLE];
const REASON: TextDefaults = ['native_available', UNAVAILABLE];

const countOf = (snapshot: JsonRecord | null, key: string) => asFiniteNumber(snapshot?.[key]) ?? NO_COUNT;

/** A reader whose record always holds just these fields, under the engine's own keys. */
function reader<Count extends string, Text extends string>(
  operation: SnapshotOperation,
  counts: readonly Count[],
  texts: Record<Text, TextDefaults>,
) {
  return async () => {
    const snapshot = await readNativeSnapshot(operation);
    const textOf = (key: string, [absent, unavailable]: TextDefaults) =>
      snapshot ? (asText(snapshot[key])?.slice(0, TEXT_LIMIT) ?? absent) : unavailable;
    return Object.fromEntries([
      ...counts.map((key) => [key, countOf(snapshot, key)]),
      ...Object.entries<TextDefaults>(texts).map(([key, defaults]) => [key, textOf(key, defaults)]),
    ]) as Record<Count, number> & Record<Text, string>;
  };
}

export const readWhatsappSocketPhase = reader(
  'getWhatsappSocketPhaseSnapshot',
  ['wa_phase_open_no_bytes', 'wa_phase_dns_empty', 'wa_phase_route_reject', 'wa_phase_closed_after_bytes'],
  { wa_dial_ip_class: UNKNOWN_TEXT, wa_errno_top: ERRNO, snapshot_reason: REASON },
);
export type WhatsappSocketPhase = Awaited<ReturnType<typeof readWhatsappSocketPhase>>;

export const readTelegramDcConnect = reader(
  'getTelegramDcConnectSnapshot',
  ['tg_dc_seen', 'tg_dc_tcp_connected', 'tg_dc_tcp_failed'],
  {
    tg_dc_port_distribution: UNKNOWN_TEXT,
    tg_dc_errno_top: ERRNO,
    tg_resolved_ip_class: UNKNOWN_TEXT,
    tg_attribution_scope: ['domain_suffix_mixed_not_pure_dc', UNAVAILABLE],
    snapshot_reason: REASON,
  },
);

export const readPerCarrierHy2Degrade = reader(
  'getPerCarrierHy2DegradeSnapshot',
  [
    'hy2_seen',
    'hy2_with_bytes',
    'hy2_zero_byte_closed',
    'tcp_fallback_with_bytes',
    'hy2_udp_degraded',
    'hy2_retreated_tcp',
    'udp443_throttle_suspected',
  ],
  { carrier_slug: UNKNOWN_TEXT, snapshot_reason: REASON },
);

export const readRealAppGvFlow = reader(
  'getRealAppGvFlowSnapshot',
  [
    'real_app_page_load',
    'real_app_player_response_seen',
    'real_app_media_bytes',
    'real_app_media_sustained_conn',
    'real_app_gv_conn_seen',
    'login_wall_ui_detected',
    'gvs_range_request_emitted',
    'probe_self_gv_conn_seen',
    'probe_self_gv_bytes',
    'real_app_ring_evicted',
  ],
  { flow_source: UNKNOWN_TEXT, snapshot_reason: REASON },
);

const IP_PROTOCOLS = { wa_v4: 'v4', wa_v6: 'v6' };
const SOCKET_LEGS = {
  wa_leg_via_proxy: 'via_proxy',
  wa_leg_via_direct: 'via_direct',
  wa_leg_via_reject: 'via_reject',
  wa_leg_unknown: 'leg_unknown',
};

export async function readWhatsappSocketAttrib() {
  const snapshot = await readNativeSnapshot('getWhatsappSocketAttribSnapshot');
  const count = (key: string) => countOf(snapshot, key);
  /** The name of the one count that is above zero. */
  const onlyOf = (names: Record<string, string>) => {
    const seen = Object.entries(names).filter(([key]) => count(key) > 0);
    return seen.length > 1 ? 'mixed' : seen[0]?.[1];
  };
  const destination = count('wa_dest_meta_cidr_hit') > 0 ? 'meta_v4_known' : 'other';
  const [available, total] = [count('wa_attrib_available'), count('wa_attrib_total')];
  return {
    socket_ip_protocol: onlyOf(IP_PROTOCOLS) ?? 'unknown',
    socket_dest_class: snapshot ? destination : 'unknown',
    native_conn_established: count('wa_native_conn_established'),
    socket_attrib_seen: count('wa_attrib_seen'),
    socket_attrib_coverage_pct: total > 0 && available >= 0 ? Math.round((available / total) * 100) : NO_COUNT,
    socket_bytes_sent: count('wa_bytes_sent_total'),
    socket_bytes_received: count('wa_bytes_received_total'),
    socket_chosen_leg: onlyOf(SOCKET_LEGS) ?? UNAVAILABLE,
  };
}

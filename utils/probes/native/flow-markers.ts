import { asFiniteNumber, asRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import type { ProbedNode } from '@/utils/probes/records';
import { exitFields, nodeFields } from './marker-fields';
import { readNativeSnapshot, readPerCarrierHy2Degrade, readRealAppGvFlow, readTelegramDcConnect } from './snapshots';

export async function emitTelegramDcConnectMarker(): Promise<void> {
  const { snapshot_reason, ...connects } = await readTelegramDcConnect();
  fireMarker('sprint-tg-dc-connect', {
    ...connects,
    tg_snapshot_reason: snapshot_reason,
    ...exitFields(),
    outbound_attribution_source: 'route_policy_derived_not_socket_measured',
    claim_boundary: 'telegram_endpoint_tcp_connect_phase_mixed_not_pure_dc_not_app_usability',
  });
}

export async function emitRealAppGvFlowMarker(node: ProbedNode): Promise<void> {
  fireMarker('sprint-real-app-recon', {
    ...(await readRealAppGvFlow()),
    ...exitFields(),
    ...nodeFields(node),
    claim_boundary: 'passive_user_app_vs_probe_self_gv_flow_not_render_verdict',
  });
}

export async function emitPerCarrierHy2DegradeMarker(node: ProbedNode): Promise<void> {
  fireMarker('sprint-proto-hy2-degrade', {
    ...(await readPerCarrierHy2Degrade()),
    ...exitFields(),
    ...nodeFields(node),
    claim_boundary: 'per_carrier_hy2_degrade_observation_not_throttle_verdict',
  });
}

/** Large counts may cross the bridge as texts. */
const amountOf = (value: unknown) => asFiniteNumber(typeof value === 'string' ? Number(value) : value) ?? 0;

export async function emitPerDomainByteSnapshot(): Promise<void> {
  const snapshot = await readNativeSnapshot('getPerDomainByteSnapshot');
  if (snapshot?.['subscriptionActive'] !== true) return;
  const domains = Object.entries(asRecord(snapshot['perDomainDownlink']) ?? {}).map(([name, bytes]) => ({
    name,
    bytes: amountOf(bytes),
  }));
  const top = domains.reduce((best, one) => (one.bytes > best.bytes ? one : best), { name: 'none', bytes: 0 });
  const seen = amountOf(snapshot['connectionsSeenTotal']);
  const missed = amountOf(snapshot['connectionsDomainMiss']);
  fireMarker('sprint43-per-domain-byte', {
    platform: 'android',
    subscription_active: true,
    gv_domain_count: domains.length,
    total_gv_downlink_bytes: domains.reduce((sum, { bytes }) => sum + bytes, 0),
    top_gv_domain: top.name,
    top_gv_domain_bytes: top.bytes,
    connections_seen_total: seen,
    domain_attribution_miss_rate_pct: seen > 0 ? Math.round((missed / seen) * 100) : 0,
    claim_boundary: 'domain_layer_not_video_level',
  });
}

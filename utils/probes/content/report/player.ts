/*
 * Reports how the player request of a run ended, then stores its status in the exit snapshot. The
 * reason for a request that was not attempted is derived first, because the status class depends
 * on it. The hash of the client description is computed at the first report and kept for the later
 * ones.
 */
import { sha256Hex } from '@/utils/common/hash';
import { fireMarker } from '@/utils/fire-marker';
import { deriveInnerTubeNotAttemptedReason, derivePlayerStatusClass, PLAYER_CLIENT } from '@/utils/probes/video';
import { getExitSnapshot, recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { Measurements } from '../measure';
import { exitClassOf } from './exit';

const HASH_DIGITS = 24;
/** Reports are grouped by the hash, so the order of the keys must never change. */
const CLIENT_KEYS = ['clientName', 'clientVersion', 'androidSdkVersion', 'hl', 'gl'];

let clientHash: string | undefined;

export function reportPlayerOutcome(run: Measurements): void {
  const { player, node } = run;
  const notAttemptedReason = deriveInnerTubeNotAttemptedReason(player);
  // The key list given to JSON.stringify both selects the fields and fixes their order, so a
  // client field that is not listed leaves the hash unchanged.
  clientHash ??= `sha256:${sha256Hex(JSON.stringify(PLAYER_CLIENT, CLIENT_KEYS)).slice(0, HASH_DIGITS)}`;
  fireMarker('sprint41-innertube-player-outcome', {
    status: player.status,
    reason: player.reason,
    http_code: player.httpCode,
    parse_ok: player.parseOk,
    unavailable_kind: player.unavailableKind,
    error_status: player.errorStatus,
    error_reason: player.errorReason,
    elapsed_ms: player.elapsedMs,
    exit_ip_asn_class: exitClassOf(run),
    exit_ip: getExitSnapshot()?.exitIp ?? 'unknown',
    node_id: node.nodeId,
    protocol: node.protocol,
    claim_boundary: 'probe_self_gate_not_user_facing',
    gvs_status: player.gvsStatus,
    gvs_http_code: player.gvsHttpCode,
    gvs_vs_player_divergence: player.gvsVsPlayerDivergence,
    po_attestation_mode: 'not_requested',
    visitor_data_present: false,
    innertube_client_ctx_hash: clientHash,
    visitor_id_present: player.visitorIdPresent,
    gvs_elapsed_ms: player.gvsElapsedMs,
    gvs_claim_boundary: 'gvs_probe_path_not_user_render',
    not_attempted_reason: notAttemptedReason,
    player_status_class: derivePlayerStatusClass(notAttemptedReason, player.status, player.errorStatus),
    route_target_family: 'innertube_player',
    route_decision_tag: 'sprint33-video-egress-routing-decision',
    route_join_key: 'session_id',
  });
  // With || an empty text is passed over like a missing one: the error status wins, then the kind
  // of unavailability, then the plain status. This runs after the marker, which thus reads the
  // snapshot before this status is stored.
  recordExitSnapshot({ poAttestationStatus: player.errorStatus || player.unavailableKind || player.status });
}

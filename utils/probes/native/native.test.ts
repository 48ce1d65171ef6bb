import { VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { native } from '@/tests/platform/native-modules';
import { base64Decode } from '@/utils/common/codec';
import { fireMarker, getLastA1DomainResolverSnapshot } from '@/utils/fire-marker';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { fetchSignedUrlPool } from '@/utils/probes/signed-urls';
import { recordExitSnapshot, resetExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import * as probes from '.';

jest.mock('@/utils/fire-marker');
jest.mock('@/utils/probes/signed-urls', () => ({
  ...jest.requireActual<object>('@/utils/probes/signed-urls'),
  fetchSignedUrlPool: jest.fn(),
}));

const NODE = { nodeId: 7, protocol: 'sk6' };
const [EDGE] = VIDEO_EDGE_HOSTS;
const fired = () => jest.mocked(fireMarker).mock.calls;
const payload = (tag: string) => fired().find(([name]) => name === tag)?.[1];
const settle = (ms = 0) => jest.advanceTimersByTimeAsync(ms);

function playEngine(selected: string | null, dialled: string | null = null): void {
  const engine = { getSelectedSubOutboundRaw: () => selected, getMostRecentGeDialLeg: () => dialled };
  provideEngine(engine as TunnelEngine);
}

beforeEach(() => {
  jest.useFakeTimers();
  jest.resetAllMocks();
  resetExitSnapshot();
  provideEngine(null);
  native.box = {};
});
afterEach(() => jest.useRealTimers());

describe('the way out', () => {
  test.each([
    ['sk6-ws', null, 'sk6-ws-cdn'],
    ['vless-fb-ge', null, 'vless-fb-ge'],
    ['vless-fb-3-ge', null, 'vless-fb-ge'],
    ['vless-fb-ge-3', null, 'vless-fb'],
    ['trojan', 'hy2-ge-1', 'trojan'],
    [null, 'trojan-ge-2', 'trojan-ge'],
    ['trojan-2', 'reality-ge', 'reality-ge'],
    ['vless-fbx', 'direct', 'unknown'],
  ])('selected %s, last dialled %s: the leg is %s', (selected, dialled, leg) => {
    playEngine(selected, dialled);
    expect(probes.getCurrentChosenLegTag()).toBe(leg);
    expect(probes.isVpnLikelyAliveSync()).toBe(selected !== null);
  });

  test('is unknown before the engine is joined', () => {
    expect([probes.getCurrentChosenLegTag(), probes.isVpnLikelyAliveSync()]).toEqual(['unknown', false]);
  });

  test.each([
    [{}, 'unknown'],
    [{ exitIp: '13.250.1.1' }, 'as16509_datacenter'],
    [{ exitIp: '13.250.1.1', leg: 'vless-fb-1' }, 'cf_edge'],
    [{ leg: 'vless-fb-Clean' }, 'as61112_clean'],
    [{ leg: 'trojan' }, 'as16509_datacenter'],
  ])('the exit %j is of the class %s', (exit, exitIpClass) => {
    recordExitSnapshot(exit);
    expect(probes.readExitAxis()).toMatchObject({ exitIpClass, egressLeg: 'leg' in exit ? exit.leg : 'unknown' });
  });
});

describe("the engine's counts", () => {
  test('keep their shape whatever comes, and tell an empty answer from none', async () => {
    const unavailable = { wa_phase_dns_empty: -1, wa_errno_top: 'native_unavailable', wa_dial_ip_class: 'unknown' };
    expect(await probes.readWhatsappSocketPhase()).toMatchObject(unavailable);
    const ask = jest.fn().mockRejectedValueOnce(new Error('gone')).mockResolvedValueOnce(null);
    native.box = { getWhatsappSocketPhaseSnapshot: ask };
    expect(await probes.readWhatsappSocketPhase()).toMatchObject(unavailable);
    expect(await probes.readWhatsappSocketPhase()).toMatchObject({ snapshot_reason: 'native_available' });
    ask.mockResolvedValue({
      wa_phase_open_no_bytes: 0,
      wa_phase_dns_empty: '3',
      wa_phase_route_reject: NaN,
      wa_dial_ip_class: 'x'.repeat(60),
      wa_errno_top: '',
      stray: 1,
    });
    expect(await probes.readWhatsappSocketPhase()).toEqual({
      wa_phase_open_no_bytes: 0,
      wa_phase_dns_empty: -1,
      wa_phase_route_reject: -1,
      wa_phase_closed_after_bytes: -1,
      wa_dial_ip_class: 'x'.repeat(48),
      wa_errno_top: 'unavailable_passive_stream',
      snapshot_reason: 'native_available',
    });
  });

  test.each([
    [undefined, ['unknown', 'unknown', -1, 'native_unavailable']],
    [{ wa_attrib_total: 0, wa_attrib_available: 0 }, ['unknown', 'other', -1, 'native_unavailable']],
    [{ wa_v6: 1, wa_v4: 0, wa_attrib_total: 3, wa_leg_unknown: 2 }, ['v6', 'other', -1, 'leg_unknown']],
    [
      { wa_v4: 1, wa_v6: 2, wa_dest_meta_cidr_hit: 1, wa_attrib_total: 3, wa_attrib_available: 2, wa_leg_via_proxy: 1 },
      ['mixed', 'meta_v4_known', 67, 'via_proxy'],
    ],
    [{ wa_v4: 1, wa_leg_via_direct: 1, wa_leg_via_reject: 1 }, ['v4', 'other', -1, 'mixed']],
  ])('sockets %j are summed up as %j', async (counts, summary) => {
    if (counts) native.box = { getWhatsappSocketAttribSnapshot: async () => counts };
    const read = await probes.readWhatsappSocketAttrib();
    const { socket_ip_protocol, socket_dest_class, socket_attrib_coverage_pct, socket_chosen_leg } = read;
    expect([socket_ip_protocol, socket_dest_class, socket_attrib_coverage_pct, socket_chosen_leg]).toEqual(summary);
  });

  test('are marked with the exit that is known once they have come', async () => {
    native.box = {
      async getTelegramDcConnectSnapshot() {
        await Promise.resolve();
        recordExitSnapshot({ leg: 'trojan' });
        return { tg_dc_seen: 4, snapshot_reason: 'warm' };
      },
    };
    await probes.emitTelegramDcConnectMarker();
    const marker = payload('sprint-tg-dc-connect');
    expect(marker).toMatchObject({ tg_dc_seen: 4, tg_snapshot_reason: 'warm', egress_leg: 'trojan' });
    expect(marker).not.toHaveProperty('snapshot_reason');
  });

  test('name the busiest domain, the earlier of equals, and only while the engine counts', async () => {
    const snapshot = {
      subscriptionActive: false,
      perDomainDownlink: { none: 'n/a', first: '900', second: 900 },
      connectionsSeenTotal: 8,
      connectionsDomainMiss: 1,
    };
    native.box = { getPerDomainByteSnapshot: async () => snapshot };
    await probes.emitPerDomainByteSnapshot();
    expect(fired()).toEqual([]);
    snapshot.subscriptionActive = true;
    await probes.emitPerDomainByteSnapshot();
    expect(payload('sprint43-per-domain-byte')).toMatchObject({
      gv_domain_count: 3,
      total_gv_downlink_bytes: 1800,
      top_gv_domain: 'first',
      domain_attribution_miss_rate_pct: 13,
    });
  });
});

test.each([
  [null, 'cache_miss', 'cache_miss'],
  ['detour=proxy', 'a1_doh_over_tunnel_detour_proxy', true],
  ['direct', 'direct', true],
])('a resolver routed %s is marked as %s', async (ruleRouting, resolved_via, a1_marker_fired) => {
  const resolver = ruleRouting === null ? null : { ruleEmitted: true as const, dohServerIp: '1.1.1.1', ruleRouting };
  jest.mocked(getLastA1DomainResolverSnapshot).mockReturnValue(resolver);
  await Promise.all([probes.emitWhatsappA1DohMarker(), probes.emitGoogleA1DohMarker()]);
  expect(payload('sprint-wa-doh-resolver')).toMatchObject({ resolved_via, a1_marker_fired });
  expect(payload('sprint-yt-doh-leak')).toMatchObject({ resolved_via, a1_marker_fired });
});

describe('the video edge', () => {
  test.each<[HostScript, string, number, string, string, string]>([
    [{ status: 206 }, 'ok', 0, 'reached_tls_ok', 'partial_206', 'partial_206'],
    [{ status: 200 }, 'ok', 0, 'reached_tls_ok', 'reached_non_206', 'full_200_range_ignored'],
    [{ status: 403 }, 'http_403', 0, 'reached_tls_ok', 'reached_non_206', 'reached_gated_or_other'],
    [{ delayMs: 8_001 }, 'timeout', 28, 'timeout', 'unknown', 'timeout'],
    [{ fails: 'Connection reset' }, 'network_fail', 7, 'network_fail', 'unknown', 'network_fail'],
  ])('%j ends as %s', async (script, failmode, exit_code, reach_class, bounded_range_served, range_served_class) => {
    const seen = serveHosts({ [EDGE]: script });
    void probes.emitYtVideoplaybackReachMarker(NODE);
    void probes.emitYtGooglevideoBoundedRangeMarker(NODE);
    await settle(8_000);
    const shared = { failmode, exit_code, http_code: script.status ?? 0, node_id: 7 };
    expect(payload('sprint-yt-vr-reach')).toMatchObject({ ...shared, reach_class, bounded_range_served });
    expect(payload('sprint-yt-gv-bounded-range')).toMatchObject({ ...shared, range_served_class });
    // Nobody reads the half megabyte, so it must not go on downloading.
    const request = ['/videoplayback?c=ANDROID_VR&range=0-524287', 'bytes=0-524287', true];
    const sent = seen.map(({ path, init }) => [path, init.headers['Range'], init.signal?.aborted]);
    expect(sent).toEqual([request, request]);
  });

  test('is asked for one client after the other, and no further once the tunnel is gone', async () => {
    const hosts: Record<string, HostScript> = { [EDGE]: { delayMs: 9_000 } };
    serveHosts(hosts);
    void probes.emitYtMultiClientFallbackMarker(NODE);
    await settle(0);
    hosts[EDGE] = { status: 403 };
    await settle(8_000);
    expect(payload('sprint-yt-multiclient-fallback')).toMatchObject({
      per_client: { ANDROID_VR: { http_code: 0, effective: 'no_reach' }, WEB: { effective: 'reached_but_no_potoken' } },
      first_effective_client: 'TVHTML5',
    });

    jest.mocked(fireMarker).mockClear();
    hosts[EDGE] = { delayMs: 100 };
    void probes.emitYtMultiClientFallbackMarker(NODE);
    cancelVpnProbes();
    await settle(1_000);
    expect(payload('sprint-yt-multiclient-fallback')).toMatchObject({ first_effective_client: 'none' });
  });
});

test.each([
  [99, 99, 'both_collapsed'],
  [601, 100, 'production_throttled'],
  [99, 600, 'probe_throttled'],
  [100, 600, 'both_match'],
  [100, undefined, undefined],
])('a probe at %s kbps beside traffic at %s is %s', (probeKbps, productionKbps, attribution) => {
  probes.emitAxisDLegThroughputDelta({ probeLegTag: 'trojan', productionLegTag: 'trojan', probeKbps, productionKbps });
  expect(fired().map(([, fields]) => fields)).toMatchObject(attribution ? [{ attribution, window_ms: 10_000 }] : []);
});

describe('a probe of the native part', () => {
  test('is tried again until it has run once', async () => {
    probes.triggerCronetProbeOnce();
    const runCronetProbe = jest.fn().mockRejectedValueOnce(new Error('busy')).mockResolvedValue(undefined);
    native.box = { runCronetProbe };
    for (let connect = 0; connect < 4; connect += 1) {
      probes.triggerCronetProbeOnce();
      await settle();
    }
    expect(runCronetProbe).toHaveBeenCalledTimes(2);
  });

  test('waits for a signed video and a tunnel to play it through, and gets no signature as its host', async () => {
    const runProbePlaybackEngine = jest.fn().mockResolvedValue(undefined);
    native.box = { runProbePlaybackEngine };
    const url = `${EDGE}/videoplayback?sig=1`;
    const expires_at = new Date(Date.now() + 600_000).toISOString();
    const urls = [{ url, host: 'other', expires_at, generated_at: '', video_id: 'v1', itag: 18 }];
    jest.mocked(fetchSignedUrlPool).mockResolvedValue({ urls, pool_size: 1, pool_age_seconds: 0 });
    probes.triggerPlayerRenderProbeOnce();
    cancelVpnProbes();
    await settle();
    expect(runProbePlaybackEngine).not.toHaveBeenCalled();

    jest.mocked(fetchSignedUrlPool).mockResolvedValueOnce(null);
    for (let connect = 0; connect < 3; connect += 1) {
      probes.triggerPlayerRenderProbeOnce();
      await settle();
    }
    const hostActual = `${EDGE}/videoplayback`;
    expect(runProbePlaybackEngine.mock.calls).toMatchObject([[{ signedUrl: url, itag: '18', hostActual }]]);
  });
});

test('a body sample is 512 characters at one byte each', () => {
  const bytes = base64Decode(probes.v9EncodeBodySampleBase64(`é中${'a'.repeat(600)}`));
  expect([bytes.length, ...bytes.slice(0, 3)]).toEqual([512, 0xe9, 255, 97]);
});

test.each([
  [false, true, null, 'rendered'],
  [false, null, 'codec', 'engine_not_started'],
  [true, false, 'Cronet network failure', 'dependency_missing'],
  [true, false, 'HTTP 403 timeout', 'url_unavailable'],
  [true, null, 'network_TIMEOUT', 'render_timeout'],
  [true, false, 'network', 'transport_failed'],
  [true, false, null, 'engine_not_started'],
])('outcome %s, frame %s, phase %s: %s', (hasOutcome, rendered, phase, reason) => {
  expect(probes.deriveRenderNullReason(hasOutcome, rendered, phase)).toBe(reason);
});

/*
 * Pins down the decisions as tables of input and expected result: which repair a resumed tunnel
 * gets, what follows a failed repair, how alive a tunnel is, and when a protocol switch is empty.
 * The reason strings are compared too, so rewording one breaks a test. Markers and logs are
 * mocked, and the fixtures read the fired markers back.
 */
import { fired } from '@/tests/fixtures/fired-markers';
import { facts, resetFacts } from '@/tests/platform/app-info';
import {
  decideResumeRepair,
  detectAutoProtocolSwitchNoop,
  detectFormFactor,
  emitAutoProtocolSwitchNoopEvent,
  escalateResumeRepair,
  evaluateTunnelLiveness,
  evaluateTunnelLivenessAndFire,
  type ResumeRepairInput,
  type TunnelLivenessInput,
} from '.';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

// The mocks keep their calls from one test to the next; without this the counts of markers would
// include earlier tests.
beforeEach(() => jest.clearAllMocks());
// One test sets the device model, which would otherwise carry over into the next.
afterEach(resetFacts);

/**
 * Lays the native fields flat beside the others, so that a row names only what differs from the
 * defaults.
 */
type Resumed = Partial<Omit<ResumeRepairInput, 'native'> & ResumeRepairInput['native']>;
/**
 * The blanks and the capital are deliberate: the status has to be recognised in spite of them.
 */
const DOWN = { engineStatus: ' Disconnected ' };

// The first three rows fix the age limit: at 60 000 ms a terminal status still counts and even a
// healthy probe does not avert L3, while at 60 001 it is stale and leads to L0. A service known to
// be running also outweighs the terminal status. An expired ticket asks for a refresh unless the
// data plane is healthy.
test.each<[Resumed, string, string, boolean]>([
  [{ ...DOWN, sampleAgeMs: 60_000, probe: 'healthy' }, 'L3', 'provider_and_engine_terminal', false],
  [{ engineStatus: 'notInitialized', ticketExpired: true }, 'L3', 'provider_and_engine_terminal', true],
  [{ ...DOWN, sampleAgeMs: 60_001, ticketExpired: true }, 'L0', 'engine_terminal_stale_probe_masked', true],
  [{ ...DOWN, isRunning: true }, 'L0', 'transport_alive_probe_failed', false],
  [{ probe: 'healthy', ticketExpired: true }, 'none', 'data_plane_healthy', false],
  [{ probe: 'healthy', sampleAgeMs: 60_001 }, 'none', 'data_plane_healthy_native_sample_stale', false],
  [{ ticketExpired: true }, 'L0', 'ticket_expired_refresh_before_keep_tun_repair', true],
  [{ engineStatus: 'connected', probe: 'inconclusive' }, 'L0', 'transport_alive_probe_inconclusive', false],
  [{}, 'L0', 'native_truth_unknown_probe_failed', false],
])('a tunnel resumed with %j gets %s', (found, level, reason, refreshTicketFirst) => {
  const { engineStatus = null, sampleAgeMs = null, isRunning = null, ...rest } = found;
  const native = { engineStatus, sampleAgeMs, isRunning };
  // The rest is spread last, so a row's own probe or ticket state replaces the default.
  const input: ResumeRepairInput = { probe: 'failed', ticketExpired: false, native, ...rest };
  expect(decideResumeRepair(input)).toEqual({ level, reason, refreshTicketFirst });
});

// L2 is reached only when it is enabled; otherwise L1 goes straight to L3. No escalation asks for
// a new ticket.
test.each([
  ['L0', false, 'L1', 'l0_timed_out'],
  ['L1', true, 'L2', 'l1_timed_out'],
  ['L1', false, 'L3', 'l1_timed_out_l2_feature_disabled'],
  ['L2', true, 'L3', 'l2_timed_out'],
] as const)('after %s, with the heavy repair %s, comes %s', (current, l2Enabled, level, reason) => {
  const next = escalateResumeRepair({ current, outcome: 'timed_out', l2Enabled });
  expect(next).toEqual({ level, reason, refreshTicketFirst: false });
});

/**
 * A beat that is just fresh enough by default: a window of 29 999 ms, one less than its age, makes
 * it stale.
 */
const BEAT = { isConnected: true, tunMtu: 1400, ageMs: 30_000 };

// Two witnesses are weighed, the native beat and the pool. Both good means alive, one good means
// indeterminate, none means broken. A single flaw spoils the beat, be it a zero MTU, a negative
// age or a missing connection, and a NaN count is taken as no living outbound.
test.each<[Partial<TunnelLivenessInput>, string, string]>([
  [{}, 'alive', 'native_heartbeat_fresh urltest_alive_pool'],
  [{ snapshotFreshnessMs: 29_999 }, 'indeterminate', 'native_snapshot_stale urltest_alive_pool'],
  [{ native: { ...BEAT, tunMtu: 0 } }, 'indeterminate', 'native_tunmtu_zero urltest_alive_pool'],
  [{ native: null, urltestAliveOutboundCount: NaN }, 'broken', 'native_snapshot_missing urltest_no_alive_outbound'],
  [
    { native: { ...BEAT, isConnected: false, ageMs: -1 } },
    'indeterminate',
    'native_snapshot_stale native_not_connected urltest_alive_pool',
  ],
])('a tunnel with %j is %s', (found, verdict, reasons) => {
  const result = evaluateTunnelLiveness({ native: BEAT, urltestAliveOutboundCount: 1, ...found });
  expect([result.verdict, result.reasons.join(' ')]).toEqual([verdict, reasons]);
});

// The model is matched whatever its case: "a Fold" is passed in, "Z FLIP 5" comes from the device
// facts. One good witness of two gives score 1, and the marker joins the reasons with a bar.
test('a folding phone is known by its model, and reported with its longer window', () => {
  expect([detectFormFactor(), detectFormFactor('a Fold')]).toEqual(['default', 'foldable']);
  facts['deviceModel'] = 'Z FLIP 5';
  evaluateTunnelLivenessAndFire({ native: BEAT, urltestAliveOutboundCount: 0, formFactor: detectFormFactor() });
  const reasons = 'native_heartbeat_fresh|urltest_no_alive_outbound';
  expect(fired('tunnel-liveness-score-fired')).toMatchObject([{ score: 1, tunUpWindowMs: 6_000, reasons }]);
});

// The rows follow the order of the checks: empty pool, wrong head, disabled tag still present,
// then nothing to change. The last two differ only in whether the pool holds a real fallback tag,
// which "vless-fbx" is not.
test.each([
  [[], [], { isNoop: false, reason: 'empty-pool-deferred-to-existing-guard' }],
  [['sk6', 'reality'], [], { isNoop: false, reason: "forceProtocol='reality' not at pool head (head='sk6')" }],
  [['reality', 'sk6'], ['x', 'sk6'], { isNoop: false, reason: 'disabledTags still present in pool: ["sk6"]' }],
  [['reality', 'vless-fb-w1'], ['sk6'], { isNoop: true, escalationStrategy: 'force-vless-fb' }],
  [['reality', 'vless-fbx'], [], { isNoop: true, escalationStrategy: 'observability-only' }],
])('forcing "reality" on the pool %j without %j', (currentPool, disabledTags, check) => {
  // A partial match, so the rows for an empty switch can leave out its long reason.
  expect(detectAutoProtocolSwitchNoop({ currentPool, forceProtocol: 'reality', disabledTags })).toMatchObject(check);
});

test('a switch that changes nothing is marked always, and reported only of a known node', () => {
  const reportConnectivity = jest.fn(() => undefined);
  const switched = { forceProtocol: 'reality', disabledTags: [], currentPool: ['reality'], originalReason: 'slow' };
  // Null and 0 both stand for an unknown node, so three markers come with a single report, that of
  // node 7.
  for (const nodeId of [null, 0, 7]) {
    const ctx = { ...switched, nodeId, userId: 1, strategy: 'observability-only' } as const;
    emitAutoProtocolSwitchNoopEvent({ ctx, reportConnectivity });
  }
  expect(fired('phase16-autoprotocolswitch-noop-stuck')).toHaveLength(3);
  const errorCode = 'auto_protocol_switch_noop:observability-only';
  expect(reportConnectivity.mock.calls).toEqual([
    [{ nodeId: 7, eventType: 'outbound_ban', protocol: 'reality', errorCode }],
  ]);
});

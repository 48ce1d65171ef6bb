/*
 * Checks markers through what reaches the logger, whose `logApp` is replaced by a spy. Counts,
 * lane, attempt and snapshots live in the modules and are not reset between tests, so the order
 * inside and among the tests matters.
 */
import { logger } from '@/utils/logger';
import { beginStartFailureAttempt } from '@/utils/telemetry/start-failure';
import {
  fireMarker,
  getA1EscapeSessionMax,
  getFireMarkerCount,
  getLastA1DomainResolverSnapshot,
  getLastGoogleEgressPoolBuildSnapshot,
  receiveNativeFireMarker,
  recordA1EscapeObservation,
  resetA1DomainResolverCache,
  setConnectionLane,
} from '.';

const logged = jest.spyOn(logger, 'logApp').mockResolvedValue(true);
const lastContext = () => (logged.mock.calls.at(-1)?.[2] as { ctx: unknown } | undefined)?.ctx;

beforeEach(() => {
  // Forgets the calls but keeps the resolved value, which a full reset would drop.
  logged.mockClear();
  jest.spyOn(console, 'warn').mockImplementation();
});

test('a marker counts, and names the session before what the caller adds', () => {
  const cycle: Record<string, unknown> = {};
  // An object that contains itself cannot be turned into JSON; the marker must still be logged and
  // counted.
  cycle['self'] = cycle;
  fireMarker('a', { n: 1, session_id: 'mine' });
  fireMarker('a');
  fireMarker('a', cycle);
  // The caller's `session_id` replaces the value but keeps the first place, since overwriting a
  // key does not move it.
  expect(logged.mock.calls.map(([, message]) => message)).toEqual([
    '[FireMarker] tag=a count=1 ctx={"session_id":"mine","version_code":1,"n":1}',
    expect.stringMatching(/^\[FireMarker\] tag=a count=2 ctx=\{"session_id":"[\da-f-]{36}","version_code":1\}$/),
    '[FireMarker] tag=a count=3 ctx=<unserializable>',
  ]);
  expect([getFireMarkerCount('a'), getFireMarkerCount('b')]).toEqual([3, 0]);
});

test('native markers are taken when their tag is known', () => {
  for (const tag of ['unknown', '', 7]) receiveNativeFireMarker(tag, {});
  expect(logged).not.toHaveBeenCalled();
  // A payload that is no object adds nothing, and the marker is still taken.
  receiveNativeFireMarker('ios-tunnel-started', 'text');
  expect(Object.keys(lastContext() as object)).toEqual(['session_id', 'version_code']);
});

test('some native markers learn what only the scripts know', () => {
  const contextOf = (tag: string) => {
    receiveNativeFireMarker(tag, { x: 1 });
    return lastContext();
  };
  // No lane is set and no attempt begun yet, so these are the defaults; the same tags give other
  // values further down.
  expect(contextOf('vpn218-sk6direct-suppression')).toMatchObject({ x: 1, lane: 'legacy' });
  expect(contextOf('vpn93-profile-digest')).toMatchObject({ x: 1, attempt: 'none' });
  setConnectionLane('member-v3');
  const attempt = beginStartFailureAttempt();
  expect(contextOf('vpn218-sk6direct-suppression')).toMatchObject({ lane: 'member-v3' });
  expect(contextOf('vpn93-smart-mode-config')).toMatchObject({ attempt });
});

test('what the engine says of its profile is kept until the session closes', () => {
  expect(getLastA1DomainResolverSnapshot()).toBeNull();
  receiveNativeFireMarker('sprint29-a1-domain-resolver', { doh_server: '', rule_routing: 'direct' });
  // Counts arrive as text or numbers and are tidied: '3' makes reality available, '-1' and 'abc'
  // make nothing available, 2.7 becomes 2, a missing worker count becomes 0 and a strange platform
  // 'unknown'.
  const pool = { kind_reality_ge_count: '3', a9_trojan_ge_count: '-1', kind_hy2_ge_count: 'abc', total_leaves: 2.7, platform: 'x' };
  receiveNativeFireMarker('sprint28-w4-materializer-built-android', pool);
  expect(getLastA1DomainResolverSnapshot()).toEqual({ ruleEmitted: true, dohServerIp: 'cache_miss', ruleRouting: 'direct' });
  expect(getLastGoogleEgressPoolBuildSnapshot()).toMatchObject({
    totalLeaves: 2,
    workerCount: 0,
    protocolsAvailable: ['reality'],
    platform: 'unknown',
  });

  // The weaker 'candidate' only raises the count. The second 'strong' equals the worst so far and,
  // being newer, brings its own class, hence 'private' with a count of 3.
  recordA1EscapeObservation('strong', 'v4');
  recordA1EscapeObservation('candidate', 'v6');
  recordA1EscapeObservation('strong', 'private');
  expect(getA1EscapeSessionMax()).toEqual({ escapeWorst: 'strong', ipClassWorst: 'private', observedCount: 3 });

  // One call clears both snapshots and the escape record. The `??` below gives null only when both
  // snapshots are gone.
  resetA1DomainResolverCache();
  expect(getLastA1DomainResolverSnapshot() ?? getLastGoogleEgressPoolBuildSnapshot()).toBeNull();
  expect(getA1EscapeSessionMax()).toEqual({ escapeWorst: 'unobserved', ipClassWorst: 'unobserved', observedCount: 0 });
});

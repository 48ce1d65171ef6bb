/*
 * Checks which refusals close a gate, for how long, and what opens it again. Each test makes its
 * own gates and passes the time in as a number, so no timers are involved: refusals are noted at 0
 * and questions asked at chosen moments. The shared refusal and wish both mean node 7, and a test
 * changes only the fields it is about.
 */
import { createMemberGates, type MemberRefusal } from './gates';
import { formatMemberPendingRemainSec } from './wait';

const refusal: MemberRefusal = { nodeId: 7, kind: 'pending', intent: 'quick', userStart: true, body: {}, now: 0 };
/**
 * A refusal with userStart false would close no gate for a pending node, so these cases show that
 * a rate limit holds whoever started the connect.
 */
const limited = (retryAfterSeconds?: number): MemberRefusal => ({
  ...refusal,
  kind: 'rate_limited',
  intent: 'refresh',
  userStart: false,
  body: { reason: 'rate_limited', retryAfterSeconds },
});
const wish = { selectedNodeId: null, autoPickedNodeId: 7, intent: 'quick', now: 1 };
/** The phone's clock was set back. */
const ONE_DAY_BACK = -86_400_000;

// Waits named by the service are kept within 5 to 60 s, so 2 s becomes 5 and 90 s becomes 60.
// Without a time a pending node gets 30 s but a rate limit only 5.
test.each([
  ['a limit of 2 s', limited(2), { waitMs: 5_000, waitSource: 'server' }],
  ['a limit of 90 s', limited(90), { waitMs: 60_000, waitSource: 'server' }],
  ['a limit without a time', limited(), { waitMs: 5_000, waitSource: 'default' }],
  ['another trouble of the service', { ...limited(2), body: { retryAfterSeconds: 2 } }, null],
  ['a pending node', { ...refusal, body: { retryAfterSeconds: 45 } }, { waitMs: 45_000, waitSource: 'server' }],
  ['a pending node without a time', refusal, { waitMs: 30_000, waitSource: 'default' }],
  ['a pending node that the member chose', { ...refusal, intent: 'manual' }, null],
  ['a pending node that the app tried by itself', { ...refusal, userStart: false }, null],
  ['a pending node without an id', { ...refusal, nodeId: Number.NaN }, null],
])('%s is waited for as told', (_, refused, wait) => {
  const gates = createMemberGates();
  expect(gates.noteMemberPendingBackoff(refused)).toEqual(wait);
  expect(gates.decideMemberPendingGate(wish).blocked).toBe(wait !== null);
});

test('a pending node holds back quick connects to it, until its time comes or the member insists', () => {
  const { noteMemberPendingBackoff, decideMemberPendingGate, overrideMemberPendingBackoff } = createMemberGates();
  const isBlocked = (change: object) => decideMemberPendingGate({ ...wish, ...change }).blocked;
  noteMemberPendingBackoff(refusal);
  const others = [{ intent: 'manual' }, { selectedNodeId: 8 }, { autoPickedNodeId: null }];
  // These questions pass without being counted, which is why the blocked one below is still
  // attempt 1.
  expect(others.some(isBlocked)).toBe(false);
  expect(decideMemberPendingGate(wish)).toMatchObject({ nodeId: 7, remainMs: 29_999, blockedAttempts: 1 });
  // The time was up at 30,000, so nothing remains, but the gate is still handed back because
  // nobody had asked since. Overriding removes it, and the next override returns null.
  expect(overrideMemberPendingBackoff(7, 40_000)).toMatchObject({ remainMs: 0, blockedAttempts: 1 });
  expect([overrideMemberPendingBackoff(7, 0), isBlocked({})]).toEqual([null, false]);

  // The gate is open at the very end of its wait, and also when the clock shows more time left
  // than the whole wait. Asking removes it, so there is nothing left to override.
  for (const now of [30_000, ONE_DAY_BACK]) {
    noteMemberPendingBackoff(refusal);
    expect([isBlocked({ now }), overrideMemberPendingBackoff(7, 0)]).toEqual([false, null]);
  }
});

test('a limit holds back every connect, and only attempts count', () => {
  const { noteMemberPendingBackoff, ...gates } = createMemberGates();
  noteMemberPendingBackoff(limited());
  expect(gates.decideMemberRateLimitGate(0, { count: false })).toMatchObject({ nodeId: null, blockedAttempts: 0 });
  // An override looks only at the gates of nodes; the limit on the account stays closed.
  expect(gates.overrideMemberPendingBackoff(7, 0)).toBeNull();
  // The account is asked before node and intent, so even a manual connect to node 8 is held back.
  // The answer carries the node that was wished for.
  const decision = gates.decideMemberPendingGate({ ...wish, selectedNodeId: 8, intent: 'manual' });
  expect(decision).toMatchObject({ blocked: true, nodeId: 8, kind: 'rate_limited', blockedAttempts: 1 });
  expect(gates.decideMemberRateLimitGate(5_000).blocked).toBe(false);
  noteMemberPendingBackoff(limited());
  expect(gates.decideMemberRateLimitGate(ONE_DAY_BACK).blocked).toBe(false);
  noteMemberPendingBackoff(limited());
  gates.resetMemberPendingBackoff();
  expect(gates.decideMemberRateLimitGate(0).blocked).toBe(false);
});

// Rounds up and never goes below 1, so 1,001 ms reads as 2 s, and 0 or NaN as 1.
test.each([[1, 1], [1_000, 1], [1_001, 2], [0, 1], [Number.NaN, 1]])('%d ms read as %d s', (ms, seconds) => {
  expect(formatMemberPendingRemainSec(ms)).toBe(seconds);
});

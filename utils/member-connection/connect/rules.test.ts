import { extractV3TicketExpiresAt, parseTicketExpiresAt } from './expiry';
import { classifyMemberTicketMarginSource, resolveMemberTicketRefreshBeforeMs } from './margin';
import { pickMemberNode } from './nodes';
import { resolveMemberPendingUiState } from './pending';

const NOW = Date.UTC(2026, 0, 1);
const at = (seconds: number) => new Date(NOW + seconds * 1000).toISOString();

test.each([
  [at(60), NOW + 60_000],
  [` ${at(60)} `, NOW + 60_000],
  [NOW + 1, NOW + 1],
  [NOW, null],
  [at(-1), null],
  ['soon', null],
  [' ', null],
  [undefined, null],
])('a ticket that expires at %j', (value, expected) => {
  expect(parseTicketExpiresAt(value, NOW)).toBe(expected);
});

test.each([
  ['with its direct profile', [{ expiresAt: at(9) }, { ttlSeconds: 5 }], 5],
  ['with the first that ends, when that profile does not', [{ expiresAt: at(-9) }, {}, { expiresAt: at(7) }], 7],
  ['never', [{ ttlSeconds: 0 }], null],
])('a ticket of many profiles ends %s', (_, sessions, seconds) => {
  const profiles = sessions.map((profileSession, place) => ({
    protocol: place === 1 ? 'sk6-direct' : 'trojan',
    profileSession,
  }));
  expect(extractV3TicketExpiresAt({ profiles }, NOW)).toBe(seconds === null ? null : NOW + seconds * 1000);
});

test.each([
  [60, 60_000, 'server'],
  [600, 600_000, 'server'],
  [59, 120_000, 'pathological'],
  [601, 120_000, 'pathological'],
  ['60', 120_000, 'absent'],
])('a margin of %j s is one of %d ms (%s)', (seconds, ms, source) => {
  expect(resolveMemberTicketRefreshBeforeMs(seconds)).toBe(ms);
  expect(classifyMemberTicketMarginSource(seconds)).toBe(source);
});

test.each([
  [[{ nodeId: 1 }, { nodeId: 2, health: 'maintenance' }, { nodeId: 3, health: 'healthy' }], 3],
  [[{ nodeId: 1, health: 'maintenance' }, { nodeId: 2 }], 1],
])('of %j, node %d is picked: only one that says so is healthy', (nodes, nodeId) => {
  expect(pickMemberNode(nodes)?.nodeId).toBe(nodeId);
});

test.each([
  ['MEMBER_V3_MATERIALIZATION_PENDING', 'quick', { kind: 'syncing', offerNodeSwitch: false }],
  ['MEMBER_V3_MATERIALIZATION_PENDING', 'manual', { kind: 'syncing', offerNodeSwitch: true }],
  ['MEMBER_V3_MATERIALIZATION_PENDING', 'refresh', { kind: 'none' }],
  ['NO_ENTITLEMENT', 'manual', { kind: 'none' }],
] as const)('after %s a %s connect shows %j', (code, intent, expected) => {
  expect(resolveMemberPendingUiState(code, intent)).toEqual(expected);
});

import { buildNodeProfile } from '@/libs/vedo/profile';
import { joinAsMember } from '@/tests/fixtures/signed-in-member';
import { until } from '@/tests/fixtures/until';
import { stored } from '@/tests/platform/key-value';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import type { LocalService } from '@/tools/service';
import { NODES_ROUTE } from '@/tools/service/nodes';
import { TICKET_PATH, TICKET_ROUTE } from '@/tools/service/tickets';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { decideMemberPendingGate, resetMemberPendingBackoff } from '@/utils/member-connection/backoff';
import { recordMemberNodeDenied, resetMemberNodeCooldown } from '@/utils/member-connection/node-cooldown';
import { memberConnectGen, noteMemberTerminalClose } from '@/utils/member-connection/session';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { createMemberConnect } from './build';
import type { MemberConnectTarget } from './choose-node';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn(async () => undefined) } }));
jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn(), setConnectionLane: jest.fn() }));

const quick: MemberConnectTarget = { intent: 'quick' };
const byMember = { userStart: true };
const denied = { deniedLines: 9, deniedConns: 1, reason: 'threshold_reached' };

let service: LocalService;
let waits: number[] = [];
/** Runs while the road waits. */
let meanwhile = (): void => undefined;
const { buildMemberProfile, setMemberTicketIssuedObserver } = createMemberConnect({
  now: Date.now,
  setTimer(work, delayMs) {
    waits.push(delayMs);
    meanwhile();
    return setTimeout(work, 0);
  },
  clearTimer: clearTimeout,
});
const engineBuilds = (build: TunnelEngine['buildNodeProfile']) =>
  provideEngine({ buildNodeProfile: build } as Partial<TunnelEngine> as TunnelEngine);
const markers = (wanted: string) =>
  jest.mocked(fireMarker).mock.calls.flatMap(([tag, fields]) => (tag === wanted ? [fields] : []));
const failureMarkers = () => markers('vpn324-member-ticket-failure');
const answer = (data?: object) => ({ body: { code: 0, data } });

beforeEach(async () => {
  jest.spyOn(console, 'log').mockImplementation();
  service = await joinAsMember();
  jest.clearAllMocks();
  startSimulatedEngine();
  engineBuilds(buildNodeProfile);
  resetMemberPendingBackoff();
  resetMemberNodeCooldown();
  waits = [];
  meanwhile = () => undefined;
});
afterEach(() => service.close());

test('a signed-in member gets a profile for the engine, and no secret of it reaches the log', async () => {
  const observer = jest.fn();
  setMemberTicketIssuedObserver(observer);
  const build = jest.fn(buildNodeProfile);
  engineBuilds(build);
  const built = await buildMemberProfile({ nodeId: 103, intent: 'manual' }, byMember, 'smart');
  expect(built).toMatchObject({ nodeId: 103, nodeName: '日本 01', routingMode: 'smart', refreshBeforeMs: 120_000 });
  expect(built.ticketExpiresAt).toBeGreaterThan(Date.now() + 29 * 60_000);
  const { outbounds } = JSON.parse(built.profile) as { outbounds: { tag: string }[] };
  const ways = ['vless-reality', 'hysteria2', 'sk6-anytls', 'sk6-ws-cdn', 'sk6-direct'];
  expect(outbounds.map(({ tag }) => tag)).toEqual(expect.arrayContaining(ways));
  expect(build.mock.calls[0]?.[0].connectionMode).toEqual({ mode: 'smart', liveSuffixes: expect.any(Array) });
  expect(observer).toHaveBeenCalledTimes(1);
  expect(service.state.tickets.connections()).toMatchObject([{ nodeId: 103 }]);

  const said = JSON.stringify([jest.mocked(logApp).mock.calls, jest.mocked(fireMarker).mock.calls]);
  const secrets = JSON.stringify(built.ticket).match(/(?<="(token|password|uuid|connectionRef)":")[^"]+/g) ?? [];
  expect(secrets.length).toBeGreaterThan(8);
  expect(secrets.filter((secret) => said.includes(secret))).toEqual([]);
});

test('an old ticket has a session of its own and no node configuration', async () => {
  Object.assign(service.state.tickets.config, { connectTicketVersion: 2, refreshBeforeExpirySeconds: 59 });
  const build = jest.fn(async () => 'profile');
  engineBuilds(build);
  expect(await buildMemberProfile(quick, byMember, 'global')).toMatchObject({ nodeId: 101, refreshBeforeMs: 120_000 });
  const line = { lineIP: '203.0.113.11', port: 8443, token: expect.stringMatching(/^vt_/), nodeConfigJson: null };
  expect(build).toHaveBeenCalledWith(expect.objectContaining({ ...line, connectionMode: null }));
  const rejected = ['warn', 'member_ticket_refresh_before_rejected', { raw: 59, fallbackMs: 120_000 }];
  expect(jest.mocked(logApp).mock.calls).toContainEqual(rejected);
});

test.each([
  ['APP_VERSION_TOO_OLD', []],
  ['CONCURRENT_CONNECTION_LIMIT', [3_000]],
  ['MEMBER_NATIVE_POLICY_STALE', [2_000, 4_000, 8_000]],
])('a ticket refused with %s is asked for again after %j ms', async (refuse, expected) => {
  service.faults.set(TICKET_ROUTE, { refuse, data: { action: 'wait', retryAfterSeconds: 5 } });
  const refusal = { errorCode: refuse, stage: 'ISSUE_TICKET', intent: 'quick', boAction: 'wait', retryAfterSeconds: 5 };
  await expect(buildMemberProfile(quick, byMember, 'global')).rejects.toMatchObject(refusal);
  expect(waits).toEqual(expected);
  expect(service.requests(TICKET_ROUTE)).toHaveLength(expected.length + 1);
});

test('each kind of passing refusal has its own tries', async () => {
  service.faults.set(TICKET_ROUTE, { refuse: 'CONCURRENT_CONNECTION_LIMIT', times: 1 });
  service.faults.set(TICKET_ROUTE, { refuse: 'TIER_POLICY_CHANGE_IN_PROGRESS', times: 3 });
  await buildMemberProfile(quick, byMember, 'global');
  expect(waits).toEqual([2_000, 4_000, 8_000, 3_000]);
});

test.each<[string, () => unknown]>([
  ['a newer connect', () => buildMemberProfile(quick, {}, 'global')],
  ['a terminal close', noteMemberTerminalClose],
])('%s ends the tries of a connect', async (_, overtake) => {
  service.faults.set(TICKET_ROUTE, { refuse: 'MEMBER_NATIVE_POLICY_STALE', times: 1 });
  let overtaking: unknown;
  meanwhile = () => {
    overtaking = overtake();
  };
  const message = 'ISSUE_TICKET:MEMBER_NATIVE_POLICY_STALE';
  await expect(buildMemberProfile(quick, byMember, 'global')).rejects.toThrow(message);
  await overtaking;
  expect(failureMarkers()).toEqual([expect.objectContaining({ retry_stopped: true, retry_tries: 1 })]);
});

test('a limited account sits out the pause, unless the caller cannot wait', async () => {
  const data = { reason: 'rate_limited', retryAfterSeconds: 20 };
  service.faults.set(TICKET_ROUTE, { refuse: 'BACKEND_TEMPORARY_FAILURE', data, times: 1 });
  await expect(buildMemberProfile(quick, {}, 'global')).rejects.toMatchObject({ retryAfterSeconds: 20 });
  expect(failureMarkers()).toEqual([expect.objectContaining({ backoff_kind: 'rate_limited', wait_ms: 20_000 })]);
  const gate = { errorCode: 'MEMBER_RATE_LIMIT_WINDOW', httpStatus: 0, stage: 'LOCAL_GATE', intent: 'manual' };
  const gen = memberConnectGen();
  await expect(buildMemberProfile({ intent: 'manual' }, { noWait: true }, 'global')).rejects.toMatchObject(gate);
  // Refused as it was, it has overtaken every connect before it.
  expect(memberConnectGen()).toBe(gen + 1);
  expect(service.requests(TICKET_ROUTE)).toHaveLength(1);
  await buildMemberProfile(quick, {}, 'global');
  expect(waits).toEqual([expect.any(Number)]);
  expect(waits[0]).toBeGreaterThan(19_000);
});

test('a node that is still being prepared holds back the next quick connect to it', async () => {
  recordMemberNodeDenied(101, denied);
  service.faults.set(TICKET_ROUTE, { refuse: 'MEMBER_V3_MATERIALIZATION_PENDING' });
  await expect(buildMemberProfile({ nodeId: 101, intent: 'quick' }, byMember, 'global')).rejects.toThrow('PENDING');
  const wish = { selectedNodeId: 102, autoPickedNodeId: null, intent: 'quick', now: Date.now() };
  expect(decideMemberPendingGate(wish)).toMatchObject({ blocked: true, kind: 'pending' });
  expect(failureMarkers()).toMatchObject([{ winner_node: 102, node_source: 'cooldown_repicked', is_pending: true }]);
  const cooldown = { action: 'applied', excluded_nodes: [101], requested_node: 101, chosen_node: 102 };
  expect(markers('vpn316-member-node-cooldown').at(-1)).toMatchObject(cooldown);
});

test('a ticket that comes after the member has stopped is given back', async () => {
  const building = buildMemberProfile(quick, byMember, 'global');
  noteMemberTerminalClose();
  await building;
  await until(() => service.state.tickets.connections().length === 0);
});

test('the node list may name its own ticket endpoint, and a node may have no name', async () => {
  Object.assign(service.state.tickets.config, { ticketEndpoint: '/elsewhere' });
  const nodes = [{ nodeId: 101, displayName: ' ', region: '' }];
  service.faults.set(NODES_ROUTE, answer({ nodes, ticketEndpoint: TICKET_PATH }));
  expect(await buildMemberProfile(quick, byMember, 'global')).toMatchObject({ nodeName: '会员节点' });
});

test.each([
  ['/api/v1/member/ticket-config', answer(), 'TICKET_CONFIG:TICKET_CONFIG_FAILED'],
  ['/api/v1/member/ticket-config', answer({ connectTicketVersion: 4 }), 'MEMBER_TICKET_VERSION_UNSUPPORTED'],
  [NODES_ROUTE, { refuse: 'NO_ENTITLEMENT' }, 'NODES:NO_ENTITLEMENT'],
  [NODES_ROUTE, answer({ nodes: [] }), 'NO_MEMBER_NODE'],
  [TICKET_ROUTE, answer({ connectTicketVersion: 2 }), 'MEMBER_TICKET_VERSION_MISMATCH'],
  [TICKET_ROUTE, answer({ connectTicketVersion: 3 }), 'MEMBER_V3_NO_PROFILES'],
])('%s answering %j fails the connect with %s', async (where, fault, message) => {
  service.faults.set(where, fault);
  stored.clear();
  await expect(buildMemberProfile(quick, byMember, 'global')).rejects.toThrow(new Error(message));
  // The service counts a ticket as a connection even when the app cannot use it.
  expect(stored.has('vpn635:lastTicket:v1')).toBe(where === TICKET_ROUTE);
});

test('the engine speaks for itself, and nobody connects without signing in', async () => {
  const failure = new Error('no builder');
  engineBuilds(() => Promise.reject(failure));
  await expect(buildMemberProfile(quick, byMember, 'global')).rejects.toBe(failure);
  await tokenManager.clearMemberToken();
  await expect(buildMemberProfile(quick, byMember, 'global')).rejects.toThrow('MEMBER_NOT_LOGGED_IN');
});

test.each<[string, MemberConnectTarget, readonly number[], number]>([
  ['a quick connect leaves a cooled node', { nodeId: 101, intent: 'quick' }, [101], 102],
  ['a manual one does not', { nodeId: 101, intent: 'manual' }, [101], 101],
  ['nor does a refresh', { nodeId: 101, intent: 'refresh' }, [101], 101],
  ['unless its node has left the list', { nodeId: 7, intent: 'refresh' }, [101], 102],
  ['another intent then takes the first node', { nodeId: 7, intent: 'mode_switch' }, [101], 101],
])('%s', async (_, target, cooled, expected) => {
  cooled.forEach((nodeId) => recordMemberNodeDenied(nodeId, denied));
  expect((await buildMemberProfile(target, {}, 'global')).nodeId).toBe(expected);
});

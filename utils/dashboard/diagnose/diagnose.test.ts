/*
 * Tests the diagnosis that follows a new tunnel, the reaction to a video site that stays broken,
 * and the profile for protocol tests. A connected dashboard is set up anew before each test; the
 * tests then place faults on the played network, let time pass and read the result from log lines,
 * spies and the mocked report. The tunnel is a member's throughout, so the blocks about other
 * brands replace the services such a user would need. The rows for another brand's profile call
 * rowConfig from the legacy module directly.
 */
import { connectDashboard, FIRST_NODE, logged, loggedFrom, MINUTE, moveTo } from '@/tests/fixtures/connected-dashboard';
import type { ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { makeJwt } from '@/tests/fixtures/jwt';
import { SK6_DIRECT_TAG } from '@/settings/engine';
import { SEARCH_SITE_URL, TCP_PROBE_TARGET_IP, VIDEO_SITE_URL } from '@/settings/preflight';
import { userInfoManager } from '@/utils/account/user-info';
import { connectionManager } from '@/utils/connection-manager';
import { reportConnectivity, reportSlowProxyDrop } from '@/utils/connectivity-reporter';
import { tokenManager } from '@/utils/credentials/token-manager';
import { reportLogs } from '@/utils/logs/report';
import { MERGED_VLESS_ID, type IpListNode } from '@/utils/nodes/rows';
import * as preflight from '@/utils/preflight-diagnostic';
import { probeContentPlane } from '@/utils/probes/content';
import { emitDiagnosticEvent } from '@/utils/diagnostics/events';
import * as protocolSwitch from '@/utils/protocol-switch';
import { reconnectManager } from '@/utils/reconnect-manager';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardState } from '../state';
import { rowConfig } from '../legacy/base-config';
import type { PostVpnDiagnosticOptions } from './post-connect';

jest.mock('@/utils/connectivity-reporter');
jest.mock('@/utils/probes/content');
// Copying the real module into a plain object makes its exports replaceable, so jest.spyOn can
// take over single functions while the others stay real.
jest.mock('@/utils/protocol-switch', () => ({ __esModule: true, ...jest.requireActual('@/utils/protocol-switch') }));
jest.mock('@/utils/preflight-diagnostic', () => ({
  __esModule: true,
  ...jest.requireActual('@/utils/preflight-diagnostic'),
}));

/** The wait for the legs' tests, and the probes after it. */
const RUN_MS = 20_000;
/**
 * Shared by the played answer and the expected profile change. The answer also has a ttlMs, and
 * the strict comparison below shows that it is not passed on.
 */
const HINT = { forceProtocol: 'vless', disabledTags: [SK6_DIRECT_TAG] };
const reemitted = (applied: boolean) => ({ applied, reason: 'played', newBytes: null, oldBytes: null });

/** The tunnel here is a member's, so what the other brands' services would answer is played. */
const playLane = () => ({
  requestUrltestReevaluate: jest.spyOn(reconnectManager, 'requestUrltestReevaluate'),
  triggerAutoProtocolSwitch: jest
    .spyOn(protocolSwitch, 'triggerAutoProtocolSwitch')
    .mockResolvedValue({ fired: true, lastTriggerMs: 0, hint: { ...HINT, ttlMs: MINUTE } }),
  reemitProfileAndReload: jest.spyOn(reconnectManager, 'reemitProfileAndReload').mockResolvedValue(reemitted(true)),
});

/**
 * These three are assigned anew before each test, so the helpers below must read them when called
 * and not keep a copy.
 */
let screen: ConnectedDashboard;
let lane: ReturnType<typeof playLane>;
let battery: jest.SpiedFunction<typeof preflight.runPreflightDiagnostic>;

/**
 * Only an explicit fullSession of false counts; a report without details is left out.
 */
const reports = () => jest.mocked(reportLogs).mock.calls.filter(([, details]) => details?.fullSession === false).length;
/**
 * The same battery also runs in the 'pre-vpn' phase, which must not enter this count.
 */
const postRuns = () => battery.mock.calls.filter(([phase]) => phase === 'post-vpn').length;
const cleanup = (event: string) => logged(`[VPN609] probe_cleanup ${event}`);
const banners = () => logged('[Diagnostic] event-bus surfaced banner').map(({ phaseSelected }) => phaseSelected);
const escalations = () => logged('[MemberEscalation] member_reeval_escalated_node_switch').length;
/**
 * Enters as a line of the engine's log, so the code under test has to recognise the denial by
 * itself.
 */
const deny = () => screen.engine.log(screen.engine.lines.denied(1));
/**
 * The source matters: it becomes part of the reason 'event_bus_outbound-ban-list' that is expected
 * below.
 */
const tellBroken = (errorKind?: string) =>
  emitDiagnosticEvent('youtube_still_broken', { source: 'outbound-ban-list', errorKind });

/**
 * The action and the passing of time run side by side, because the action may be waiting for
 * timers that move only with pass.
 */
const disconnect = () => Promise.all([screen.actions.close.handleUserDisconnect(), pass(1_000)]);
const connect = () => Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);

/**
 * Puts the choice back on FIRST_NODE, so that repeated connects reach the same node even after a
 * test has moved elsewhere. The streak of denials on one node relies on this.
 */
async function connectAnew(): Promise<void> {
  await disconnect();
  screen.store.set({ choice: { nodeId: FIRST_NODE, by: 'app' } });
  await connect();
}

/** A network on which the tunnel mends the search engine, and the video site stays out of reach. */
function blockVideoSite(): () => void {
  // This fault holds only for requests whose way does not carry them, while the reset of the video
  // site holds with and without the tunnel.
  screen.service.faults.set(TCP_PROBE_TARGET_IP, { transport: 'refused', when: ({ way }) => !way?.carries });
  return screen.service.faults.set(VIDEO_SITE_URL, { transport: 'reset' });
}

/** One run beside the tunnel that is up. */
async function diagnose(options: Partial<PostVpnDiagnosticOptions> = {}, nodeId = 7): Promise<void> {
  // The run is started and not awaited; the time passed next lets it finish. Options given by the
  // caller override userId 42.
  screen.actions.diagnose.runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId, { userId: 42, ...options });
  await pass(RUN_MS);
}

beforeEach(async () => {
  // The spies come after the connection is up, so that opening it neither meets the played answers
  // nor adds to the counted calls.
  screen = await connectDashboard();
  lane = playLane();
  battery = jest.spyOn(preflight, 'runPreflightDiagnostic');
});
afterEach(async () => {
  // Leaving comes before the mocks are restored, so that closing the dashboard still meets the
  // played services.
  await screen.leave();
  jest.restoreAllMocks();
});

describe('the diagnosis of a new tunnel', () => {
  test.each<[string, () => Promise<unknown>]>([
    ['a connect', connectAnew],
    ['a switch', async () => screen.actions.switch.handleKeloSelectNode(103)],
  ])('follows %s after ten seconds, frees the budget of refreshes when all is well, and reports', async (_, open) => {
    await open();
    // Set only after the tunnel has opened, so that a reset during the opening itself would not
    // count as the work of the diagnosis.
    const resetBudget = jest.spyOn(screen.actions.ticket, 'resetRefreshBudget');
    // The first look proves that nothing is measured or reported early; the second finds exactly
    // one run, one reset and one report.
    await pass(9_000);
    expect([postRuns(), reports()]).toEqual([0, 0]);
    await pass(RUN_MS);
    expect([postRuns(), resetBudget.mock.calls.length, reports()]).toEqual([1, 1, 1]);
    const nodeId = screen.store.get().memberConnectedNodeId;
    expect(probeContentPlane).toHaveBeenCalledWith({ nodeId, protocol: 'sk6', trigger: 'first-connect' });

    // Of any other run without a picture from before, nothing follows.
    await diagnose();
    expect(resetBudget).toHaveBeenCalledTimes(1);
  });

  test('measures nothing after an early denial, but for each fourth time on one node', async () => {
    // Three rounds are skipped with streaks 1, 2 and 3, and the fourth measures in spite of its
    // denial. The check at the head of each round shows that no earlier one did. Reports do not
    // depend on measuring, hence four of them.
    for (let connects = 0; connects < 4; connects++) {
      expect(postRuns()).toBe(0);
      await connectAnew();
      await pass(2_000);
      deny();
      await pass(RUN_MS);
    }
    expect(cleanup('a3_skip_denied').map(({ streak }) => streak)).toEqual([1, 2, 3]);
    expect([cleanup('a3_forced_after_skips').length, postRuns(), reports()]).toEqual([1, 1, 4]);
  });

  // The bound is inclusive: a denial exactly 10,000 ms after the open began still counts as early
  // and prevents the measurement, and one millisecond more allows it.
  test.each([
    [10_000, 0],
    [10_001, 1],
  ])('with a denial %i ms after the open began, but before its own start, measures %i times', async (afterMs, runs) => {
    deny();
    // Moving the start of the open into the past sets the age of the denial exactly, without
    // waiting for it.
    await diagnose({ openStartedAtMs: Date.now() - afterMs });
    expect([postRuns(), reports()]).toEqual([runs, 1]);
  });

  test.each([
    ['before_run', 5_000],
    ['after_run', 10_500],
  ])('judges nothing when the tunnel has gone %s, and still reports', async (stage, afterMs) => {
    blockVideoSite();
    // Slow answers keep the probes busy when the tunnel goes. In the 'after_run' row that is 1 +
    // 10.5 = 11.5 s after the connect began, shortly after the diagnosis starts at about ten
    // seconds.
    screen.service.faults.set(SEARCH_SITE_URL, { delayMs: 3_000 });
    await connectAnew();
    await pass(afterMs);
    await disconnect();
    await pass(RUN_MS);
    expect([cleanup('postvpn_scope_stop'), reports()]).toMatchObject([[{ stage }], 1]);
    expect(loggedFrom('[PreflightDiagnostic] diff')).toEqual([]);
  });

  test('reports although the comparison fails, but not when the probes do', async () => {
    const lost = Promise.reject(new Error('no baseline'));
    // Marks the rejection as handled at once; otherwise Node could report it as unhandled before
    // the diagnosis attaches its own handler.
    lost.catch(() => undefined);
    await diagnose({ preflightPrePromise: lost });
    expect(reports()).toBe(1);
    // The second half of the rule: when the probes themselves fail, the count of reports stays at
    // the 1 from the run before.
    battery.mockRejectedValue(new Error('broken'));
    await diagnose();
    expect(reports()).toBe(1);
  });

  test('follows a change of network once in ten minutes, not counting one that measured nothing', async () => {
    // Returns the total of runs so far, not those of this change. The denial comes five seconds
    // after the move, before the measurement would begin.
    const runsAfter = async (type: string, { isDenied = false } = {}) => {
      moveTo(type);
      await pass(5_000);
      if (isDenied) deny();
      await pass(MINUTE);
      return postRuns();
    };
    expect(await runsAfter('cellular', { isDenied: true })).toBe(0);
    // The first change was denied and measured nothing, so 'wifi' may measure a minute later. The
    // change to 'cellular' then falls within the ten minutes and adds no run.
    expect([await runsAfter('wifi'), await runsAfter('cellular')]).toEqual([1, 1]);
    // The two moves to 'wifi' lie 65 + 65 + 480 = 610 s apart, just over ten minutes. The four
    // reopens show that each change of network reopened the tunnel, measured or not.
    await pass(8 * MINUTE);
    expect([await runsAfter('wifi'), screen.reopens()]).toEqual([2, 4]);
  });

  test('drops an outbound at its third slow handshake, and asks for new tests', async () => {
    screen.service.faults.set(SEARCH_SITE_URL, { delayMs: 5_000 });
    // Tells the dashboard which outbound is in use; the report must name it as outboundTagBefore.
    screen.engine.log(screen.engine.lines.selected('sk6-direct'));
    // The run with suppressSlowProxy does not count, so these three leave two slow handshakes and
    // the next run brings the third.
    for (const suppressSlowProxy of [false, true, false]) await diagnose({ suppressSlowProxy });
    expect(reportSlowProxyDrop).not.toHaveBeenCalled();
    await diagnose();
    const drop = { nodeId: 7, outboundTagBefore: 'sk6-direct', latencyMs: 5_000 };
    expect(jest.mocked(reportSlowProxyDrop).mock.calls).toEqual([[drop]]);
    expect([lane.requestUrltestReevaluate.mock.calls, reports()]).toEqual([[['slow_proxy_drop']], 4]);
  });
});

describe('a video site that stays out of reach', () => {
  test("changes no member's protocol, and leads to another node when the probes find it again", async () => {
    blockVideoSite();
    await connectAnew();
    await pass(RUN_MS);
    expect(logged('[autoProtocolSwitch] skipped — pregate_member_lane_no_numeric_userid')).toHaveLength(1);
    // One finding by the probes shows the banner but is too little for a change of node, which
    // needs two counted events.
    expect([banners(), escalations(), reports()]).toEqual([['auto_switching'], 0, 1]);

    // Takes the next event out of the 15 s window of the earlier finding, so that it counts as the
    // second and leads to node 102.
    await pass(RUN_MS);
    tellBroken();
    await pass(RUN_MS);
    screen.expectUpOn(102);
    expect([escalations(), lane.triggerAutoProtocolSwitch.mock.calls]).toEqual([1, []]);
  });

  test('counts once in 15 s, and moves twice in a connection, five minutes apart', async () => {
    const skips = () => logged('[MemberEscalation] member_reeval_escalation_skipped').map(({ reason }) => reason);
    // Waits a minute after the second event, so that a switch can complete before the total of
    // escalations is read.
    async function tellTwice(gapMs: number): Promise<number> {
      tellBroken();
      await pass(gapMs);
      tellBroken();
      await pass(MINUTE);
      return escalations();
    }
    // The second event comes 14 s after the first, inside the window, so the two count as one and
    // nothing moves.
    expect(await tellTwice(14_000)).toBe(0);
    await connectAnew();
    tellBroken();
    await pass(RUN_MS);
    expect(escalations()).toBe(0);
    // Drops the earlier requests, so that the check below sees only those made by the next two
    // events.
    lane.requestUrltestReevaluate.mockClear();
    expect(await tellTwice(15_000)).toBe(1);
    // One request for two events: the first asks for new tests, while the second moves to another
    // node, and an accepted switch leaves the request out.
    expect(lane.requestUrltestReevaluate.mock.calls).toEqual([['event_bus_outbound-ban-list']]);
    // The threshold is reached again, but less than five minutes after the last move, so the total
    // stays at 1.
    expect([await tellTwice(15_000), skips()]).toEqual([1, ['cooldown']]);

    // Brings the next event to 60 + 15 + 60 + 180 = 315 s after the first move, past the gap of
    // 300 s, so that this single event causes the second move. From then on the limit of two holds
    // for this connection.
    await pass(3 * MINUTE);
    tellBroken();
    await pass(6 * MINUTE);
    expect([await tellTwice(15_000), skips().at(-1)]).toEqual([2, 'max_per_session']);
    // Closing the tunnel sets the number of moves back to 0. The time of the last move is kept,
    // but more than five minutes have gone by.
    await connectAnew();
    await pass(RUN_MS);
    expect(await tellTwice(15_000)).toBe(3);
  });

  const handOver = () => jest.spyOn(reconnectManager, 'isInNetworkHandoverGraceWindow').mockReturnValue(true);
  // This kind of error gives the lasting phase at once, although no automatic switch has taken
  // place.
  const failRebuild = () => tellBroken('pool_diversity_gate:degenerate_after_rebuild:1');

  // In the last row the one banner comes from arrange. The event sent afterwards finds the lasting
  // phase already set and adds neither a banner nor a request.
  test.each<[string, () => unknown, string[]]>([
    ['without a tunnel', disconnect, []],
    ['just after a handover', handOver, []],
    ['once a rebuild has not helped', failRebuild, ['still_broken_after_retry']],
  ])('is not acted on %s', async (_, arrange, phases) => {
    await arrange();
    tellBroken();
    expect([banners(), lane.requestUrltestReevaluate.mock.calls]).toEqual([phases, []]);
  });

  describe('for a user of another brand', () => {
    let preflightPrePromise: PostVpnDiagnosticOptions['preflightPrePromise'];
    const notApplied = () => logged('[autoProtocolSwitch] switch_failed_no_native_apply');

    beforeEach(async () => {
      // The order makes the picture before the tunnel: the probes run while disconnected and with
      // the video site blocked. The faults are then lifted for a quiet connection, and only the
      // video site fails again before a test starts.
      blockVideoSite();
      await disconnect();
      preflightPrePromise = preflight.runPreflightDiagnostic('pre-vpn');
      await pass(RUN_MS);
      screen.service.faults.clear();
      await connect();
      await pass(RUN_MS);
      screen.service.faults.set(VIDEO_SITE_URL, { transport: 'reset' });
      // Rules out a change of node, so that the tests see the change of protocol alone.
      jest.spyOn(screen.actions.switch, 'escalationSwitch').mockReturnValue(false);
      // Forgets the calls made during this set-up but keeps the played answers, so counts such as
      // reports() start from zero.
      jest.clearAllMocks();
    });

    test('has the protocol switched, and after two switches is taken for lasting', async () => {
      await diagnose({ preflightPrePromise });
      const reason = 'tls_youtube_still_broken';
      const wish = { userId: 42, currentNodeId: 7, reason, canAccessVless: true };
      expect(lane.triggerAutoProtocolSwitch.mock.calls).toEqual([[wish]]);
      expect(lane.reemitProfileAndReload.mock.calls).toEqual([[{ ...HINT, reason }]]);
      expect(lane.requestUrltestReevaluate).toHaveBeenLastCalledWith(`auto_protocol_switch_${reason}`);
      // The pattern refuses 'youtube_broken:unknown', so the diagnosis must have found a cause by
      // comparing with the picture from before.
      expect(reportConnectivity).toHaveBeenCalledWith({
        nodeId: 7,
        eventType: 'diagnostic_auto_protocol_switch',
        errorCode: expect.stringMatching(/^youtube_broken:(?!unknown)/),
      });

      await diagnose({ preflightPrePromise });
      await diagnose({ preflightPrePromise });
      await pass(RUN_MS);
      // The list must have exactly two entries, so the third diagnosis adds none, yet it still
      // sends its report.
      expect(notApplied()).toMatchObject([{ firedCount: 1, forceProtocol: 'vless' }, { firedCount: 2 }]);
      expect([banners().slice(0, 2), reports()]).toEqual([['auto_switching', 'still_broken_after_retry'], 3]);
    });

    // Only a cooldown after an applied switch counts as lasting. If nothing was applied, or the
    // refusal concerns the right to VLESS, a later event still brings up a new banner.
    test.each([
      ['cooldown', true, true],
      ['cooldown', false, false],
      ['vless_not_entitled', true, false],
    ])('refused for %s after a switch that was applied (%s) counts as lasting: %s', async (why, applied, isLasting) => {
      lane.reemitProfileAndReload.mockResolvedValue(reemitted(applied));
      await diagnose({ preflightPrePromise });
      // From here on the service refuses. The count of one for reemitProfileAndReload shows that a
      // refusal does not lead to another change of profile.
      lane.triggerAutoProtocolSwitch.mockResolvedValue({ fired: false, skippedReason: why });
      await diagnose({ preflightPrePromise });
      // What is known to last is not shown anew.
      const shown = banners().length;
      tellBroken();
      expect([banners().length === shown, lane.reemitProfileAndReload.mock.calls.length]).toEqual([isLasting, 1]);
    });

    // The rows break the chain at three points: an id that is turned down before any switch, a
    // failure while asking for the switch, and a failure while applying it. Each must leave its
    // own log line and still end in one report.
    test.each<[string, number, () => unknown]>([
      ['skipped — pregate_invalid_nodeid', MERGED_VLESS_ID, () => undefined],
      ['caller exception', 7, () => lane.triggerAutoProtocolSwitch.mockRejectedValue(new Error('no store'))],
      ['rebuild exception', 7, () => lane.reemitProfileAndReload.mockRejectedValue(new Error('no engine'))],
    ])('is reported also when the switch ends with "%s"', async (end, nodeId, arrange) => {
      arrange();
      await diagnose({ preflightPrePromise }, nodeId);
      expect([logged(`[autoProtocolSwitch] ${end}`).length, reports()]).toEqual([1, 1]);
    });
  });
});

describe('the profile for the test of protocols', () => {
  // The connected node wins over a different choice; without a tunnel the choice decides, and the
  // third row expects the last member node.
  test.each<[string, Partial<DashboardState>, number]>([
    ['the connected node', { choice: { nodeId: 103, by: 'app' } }, FIRST_NODE],
    ['the picked one', { isVpnConnected: false, choice: { nodeId: 103, by: 'app' } }, 103],
    ['the last one', { isVpnConnected: false, lastMemberNodeId: 104 }, 104],
  ])('is, for a member, that of %s, whose ticket takes no place without a tunnel', async (_, state, nodeId) => {
    const { service, actions, store } = screen;
    store.set(state);
    const [profile] = await Promise.all([actions.diagnose.buildDiagnosticBaseConfig(), pass(1_000)]);
    // The node is read from the log, not from the profile. The last entry is taken because the
    // connection made in the set-up may have logged the same message.
    const asked = logged('member 連線 profile 已組成').at(-1)?.['nodeId'];
    expect([profile.length > 0, asked, screen.reopens()]).toEqual([true, nodeId, 0]);
    // With a tunnel there is just its own connection and without one there is none, so the
    // diagnostic ticket adds nothing in either case.
    expect(service.state.tickets.connections().length).toBe(store.get().isVpnConnected ? 1 : 0);
  });

  // The id is also the last part of the address, so an expected string shows which row was used.
  const row = (id: number, nodeType: string): IpListNode => {
    const names = { name: `row ${id}`, region: '', createdAt: '', updatedAt: '' };
    return { ...names, id, nodeType, ip: `192.0.2.${id}`, port: 443, config: '{}' };
  };
  // The single 'vless' row explains the 1 at the end of the expected profiles and the "pool of 1".
  const ROWS = [row(1, 'sk6'), row(2, 'sk6'), row(3, 'vless')];
  // Null stands for nobody signed in, whereas an empty object gives a token that names no user.
  const signInAs = (claims: object | null) =>
    jest.spyOn(tokenManager, 'getToken').mockResolvedValue(claims && makeJwt(claims));
  const storeUserId = (id: number | null) => jest.spyOn(userInfoManager, 'getUserId').mockResolvedValue(id);
  const issue = () => jest.spyOn(connectionManager, 'issueConnectTicket');
  const pick = (state: Partial<DashboardState>) => screen.store.set(state);
  const pickMerged = () => pick({ connectedRegion: MERGED_VLESS_ID });
  function forbidVless(): void {
    screen.hear({ permissions: { ...screen.inputs.get().permissions, canAccessVless: false } });
  }

  // An expected value is either the address, ticket and number of VLESS workers joined by the
  // played builder, or the message of an error. "ticket-42-2" means user 42 from the token and
  // node 2; "ticket-43-2" shows the stored user 43 stepping in when the token names nobody.
  test.each<[string, () => unknown, string]>([
    ['connected', () => undefined, '192.0.2.2 ticket-42-2 1'],
    ['not connected', () => pick({ isVpnConnected: false }), '192.0.2.1 ticket-42-1 1'],
    ['without VLESS, which still carries Google', forbidVless, '192.0.2.2 ticket-42-2 1'],
    ['not named by the token', () => signInAs({}), '192.0.2.2 ticket-43-2 1'],
    ['on the merged node', pickMerged, 'pool of 1'],
    ['on it without the right', () => [pickMerged(), forbidVless()], 'diagnostic-no-vless-node'],
    ['not signed in', () => signInAs(null), 'diagnostic-not-logged-in'],
    ['known to nobody', () => [signInAs({}), storeUserId(null)], 'diagnostic-not-logged-in'],
    ['without a node', () => pick({ connectedRegion: null, selectedRegion: 0 }), 'diagnostic-no-node-selected'],
    ['on a row that has gone', () => pick({ connectedRegion: 9 }), 'diagnostic-node-config-missing'],
    ['refused', () => issue().mockRejectedValue(new Error('no')), 'diagnostic-ticket-issue-failed'],
  ])('is, for a user of another brand who is %s', async (_, arrange, expected) => {
    jest
      .spyOn(vedo(), 'buildNodeProfile')
      .mockImplementation(async ({ lineIP, token, vlessWorkers }) => `${lineIP} ${token} ${vlessWorkers?.length}`);
    jest.spyOn(vedo(), 'buildVlessPoolProfile').mockImplementation(async (workers) => `pool of ${workers.length}`);
    issue().mockImplementation(async (userId, nodeId, options) => {
      // Checked inside the mock: other options make the issuing fail, and the row then receives
      // 'diagnostic-ticket-issue-failed' instead of its expected value.
      expect(options).toEqual({ startHeartbeat: false, recordConnection: false });
      const profileSession = { token: `ticket-${userId}-${nodeId}`, expired: 0 };
      return { profileSession, expiresAt: 0, ttlSeconds: 0, allowedProtocols: null };
    });
    storeUserId(43);
    signInAs({ userId: 42 });
    pick({ ipList: ROWS, selectedRegion: 1, connectedRegion: 2 });
    // Runs after the defaults above, because several rows replace the user, the picked node or the
    // ticket service set there.
    arrange();
    const building = rowConfig(screen);
    // Turning a rejection into its message lets one expectation cover both profiles and errors.
    expect(await building.catch((error: Error) => error.message)).toBe(expected);
  });
});

import { BRAND_FEATURES } from '@/utils/brand';
import { errorMessage } from '@/utils/check';
import { vedo } from '@/utils/engine';
import { recordExitSnapshot } from '@/utils/exit-snapshot';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { decideMemberPendingGate, formatMemberPendingRemainSec } from '@/utils/member-backoff';
import { buildMemberProfile, type BuiltMemberProfile } from '@/utils/member-connect';
import { hydratePreferredRoutingMode } from '@/utils/routing-mode';
import { beginStartFailureAttempt } from '@/utils/start-failure';
import { checkVersion } from '@/utils/version-check';
import type { DashboardContext, Flow } from '../context';
import { tellConnectFailure } from './connect-failure';
import { openMemberTunnel } from './member-open';
import { watchForStop } from './stop-watch';

/** The member stopped, or his session ended, while the connect was under way. */
class ConnectCancelled extends Error {}

/** The node that a connect asks for, and who chose it; null leaves the choice to the service. */
interface Choice {
  selectedNodeId: number | null;
  autoPickedNodeId: number | null;
}

interface Session {
  built: BuiltMemberProfile;
  askedNodeId: number | null;
  attemptId: string;
  openStartedAtMs: number;
}

/** A start goes on whatever the answer is: the newest version can only be had through the tunnel. */
async function noteVersion(): Promise<void> {
  const versionStatus = await checkVersion();
  logApp('info', 'handleStart: version check result', { versionStatus });
  if (versionStatus !== 'force_update') return;
  logApp('warn', '[VersionCheck] force_update 但仍允許連線（隧道下載路線）', {
    ref: 'forceupdate-gate-removed-2026-08-06',
    site: 'veltrane/handleStart',
  });
}

/** Whether the service asked to be left alone for a while; the member is told for how long. */
function isHeldBack({ store, held, clock }: DashboardContext, choice: Choice): boolean {
  const intent = held.memberConnectIntent;
  const gate = decideMemberPendingGate({ ...choice, intent, now: clock.now() });
  if (!gate.blocked) return false;
  const { nodeId, kind, remainMs, waitMs, waitSource, blockedAttempts } = gate;
  const remainSec = formatMemberPendingRemainSec(remainMs);
  store.set({ memberPendingUi: { offerNodeSwitch: false, backoff: { nodeId, remainSec, kind } } });
  fireMarker('vpn336-member-pending-backoff', {
    action: 'blocked',
    target_node: nodeId,
    intent,
    wait_ms: waitMs,
    wait_source: waitSource,
    blocked_attempts: blockedAttempts,
    overridden: false,
    remain_ms: remainMs,
    backoff_kind: kind,
  });
  return true;
}

/** Brings a tunnel up, or resolves to null when the service wants to be left alone. */
async function connect(context: DashboardContext, attemptId: string, isWanted: () => boolean): Promise<Session | null> {
  const { store, held, clock, actions } = context;
  const whileWanted = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    if (!isWanted()) throw new ConnectCancelled();
    return result;
  };

  // A node that is picked from here on counts for the next connect.
  const { selectedNodeId, manualNodeId } = store.get();
  vedo().beginVpnConsentManualAttempt();
  await whileWanted(vedo().initialize());
  const autoPickedNodeId =
    selectedNodeId === null ? await whileWanted(actions.ensureMemberSmartPickId('quick_connect')) : null;
  held.memberConnectIntent = manualNodeId === null ? 'quick' : 'manual';
  vedo().resetGoogleEgressFailoverState();
  if (isHeldBack(context, { selectedNodeId, autoPickedNodeId })) return null;

  const mode = BRAND_FEATURES.connectionMode ? await whileWanted(hydratePreferredRoutingMode()) : 'global';
  const askedNodeId = selectedNodeId ?? autoPickedNodeId;
  const target = { nodeId: askedNodeId, intent: held.memberConnectIntent };
  const built = await whileWanted(buildMemberProfile(target, { userStart: true }, mode));
  store.set({ memberPendingUi: null });
  actions.resetVpn413Session(attemptId);

  const openStartedAtMs = clock.now();
  const road = {
    origin: 'first_connect',
    cancelTag: 'first_connect_cancelled',
    rollbackTag: 'open_rollback',
    resetsStack: true,
  } as const;
  if ((await openMemberTunnel(built, road, isWanted)) === 'cancelled') throw new ConnectCancelled();
  if (!isWanted()) throw new ConnectCancelled();
  return { built, askedNodeId, attemptId, openStartedAtMs };
}

/** Shows the new tunnel and puts everything in place that looks after it. */
function settle({ store, held, actions }: DashboardContext, session: Session): void {
  const { built, askedNodeId, attemptId, openStartedAtMs } = session;
  const { nodeId, routingMode } = built;
  const steps = [
    () => store.set({ isVpnConnected: true, reconnectState: 'connected', memberConnectedNodeId: nodeId }),
    actions.armMemberReconnect,
    () => actions.scheduleMemberTicketRenewal(built),
    actions.installMemberHandlers,
    () => actions.syncMemberNodeUi(askedNodeId, nodeId, 'first_connect_fallback', true),
    () => recordExitSnapshot({ nodeId }),
    () => actions.markEffectiveMode(routingMode, 'first_connect', attemptId),
    () => {
      held.trafficResetExpected = true;
      void actions.attachTrafficListener();
    },
    () => actions.armMemberPoolSample(nodeId, openStartedAtMs),
    () => actions.armVpn609PublicIpRefetch('first_connect'),
    () => actions.runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId, openStartedAtMs),
  ];
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      // The tunnel is up, and must be shown as up whatever else fails.
      logApp('error', 'member 連線後置步驟失敗', { errorMessage: errorMessage(error) });
    }
  }
}

export const connectFlow: Flow<'handleStart' | 'handleStartMember'> = (context) => {
  const { store, held, actions } = context;
  return {
    async handleStart() {
      if (store.get().isVpnBusy || !held.isMounted) return;
      store.set({ isVpnBusy: true });
      void noteVersion();
      try {
        await actions.handleStartMember();
      } finally {
        store.set({ isVpnBusy: false });
        actions.requestVpn413Reevaluation('start');
      }
    },

    async handleStartMember() {
      const isWanted = watchForStop(held);
      held.concurrentLimitToastShown = false;
      store.set({ memberPendingUi: null });
      const attemptId = beginStartFailureAttempt();
      try {
        const session = await connect(context, attemptId, isWanted);
        if (session) settle(context, session);
      } catch (error) {
        if (error instanceof ConnectCancelled || !isWanted()) {
          logApp('info', 'member 連線已取消', { attempt: attemptId });
          store.set({ isVpnConnected: false, memberConnectedNodeId: null });
        } else {
          await tellConnectFailure(context, error, attemptId);
        }
      }
    },
  };
};

import { createTimerSlot } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { autoReport } from '@/utils/logs/auto-report';
import { MemberConnectError } from '@/utils/member-connection/connect';
import { coolUnhealedMemberNode } from '@/utils/member-connection/node-cooldown';
import { claimStartFailureReport } from '@/utils/telemetry/start-failure';
import type { TunTcpSelfcheckReport } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { NO_CHOICE } from '../state';
import { VPN413_HEAL_CONFIG, VPN413_UNHEALED, VPN413_UNHEALED_TOAST, type Vpn413Session } from './rules';

/** Tells the support of one step in the healing of a tunnel that failed its self-check. */
export function emitVpn413HealMarker(phase: string, fields: object): void {
  fireMarker('vpn413-self-heal', { ...fields, phase });
}

const newSession = (id: string | null): Vpn413Session => ({ id, healSeq: 0, consecutive: 0, terminal: false });

interface HealState {
  vpn413Session: Vpn413Session;
  /** The report about which nothing could be decided yet. */
  vpn413Deferred: TunTcpSelfcheckReport | null;
  /** The heal whose own self-check is waited for. */
  vpn413AwaitingResult: { healId: string; attempt: number; openSeq: number } | null;
}

/** What the healing remembers from one connect to the next, and its end when nothing has helped. */
export function createHealSession({ store, clock, inputs, rebuild }: DashboardContext) {
  const vpn413HealOwner = { name: 'vpn413-heal-owner' };
  const vpn413Timer = createTimerSlot(clock);
  const state: HealState = { vpn413Session: newSession(null), vpn413Deferred: null, vpn413AwaitingResult: null };

  function cancelVpn413AwaitingResult(reason: string): void {
    if (!state.vpn413AwaitingResult) return;
    const { healId, attempt, openSeq } = state.vpn413AwaitingResult;
    state.vpn413AwaitingResult = null;
    emitVpn413HealMarker('result', { heal_id: healId, attempt, outcome: 'cancelled', reason, open_seq: openSeq });
  }

  function dropPending(reason: string): void {
    cancelVpn413AwaitingResult(reason);
    state.vpn413Deferred = null;
    vpn413Timer.clear();
  }

  function resetVpn413Session(id: string | null): void {
    dropPending('session_reset');
    state.vpn413Session = newSession(id);
  }

  /** The app chooses it for no connect for a while. The member may, and his own pick stands. */
  function keepOffDeadNode(): void {
    const { memberConnectedNodeId: nodeId, choice } = store.get();
    if (nodeId === null) return;
    coolUnhealedMemberNode(nodeId);
    if (choice.by === 'app' && choice.nodeId === nodeId) store.set({ choice: NO_CHOICE });
  }

  /** Without an error it was the new tunnels that did not help. */
  function enterVpn413Terminal(
    reason: string,
    outcome: string,
    { origin, openSeq }: TunTcpSelfcheckReport,
    error?: unknown,
  ): void {
    const session = state.vpn413Session;
    if (session.terminal) return;
    session.terminal = true;
    dropPending('terminal');
    const facts = { consecutive_count: session.consecutive, origin, open_seq: openSeq };
    emitVpn413HealMarker('terminal', { reason, outcome, ...facts });
    if (error === undefined) keepOffDeadNode();
    rebuild.giveUp(error ?? new MemberConnectError(VPN413_UNHEALED, 0));
    inputs.get().showToast(VPN413_UNHEALED_TOAST, 'error');
    if (!claimStartFailureReport(`vpn413_unhealed:${session.id ?? 'nosession'}`)) return;
    // The report waits for the dead tunnel to be gone.
    const details = { vpnStatus: 'vpn413_unhealed:android', lastError: `${reason}:${outcome}` };
    const report = () => void autoReport(details);
    clock.setTimer(report, VPN413_HEAL_CONFIG.terminalReportDelayMs);
  }

  return {
    state,
    vpn413HealOwner,
    vpn413Timer,
    cancelVpn413AwaitingResult,
    dropPending,
    resetVpn413Session,
    enterVpn413Terminal,
  };
}

export type HealSession = ReturnType<typeof createHealSession>;

/*
 * Connects the healing to the engine and to the dashboard's events. Self-check reports go to the
 * evaluation, and later occasions, such as an ended rebuild, a return to the foreground or a new
 * connection, make it look again at what was put off. The evaluation and these handlers share one
 * session, which holds the counts and the deferred report.
 */
import { stopAll, type Stop } from '@/utils/common/timers';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import type { RoadName } from '../rebuild/roads';
import { isConnected } from '../state';
import { createEvaluation } from './evaluate';
import { createHealSession } from './session';

/** Names the occasion on which a deferred report is looked at again. */
const AFTER: Record<RoadName | 'close' | 'test', string> = {
  first_connect: 'start',
  ticket_refresh: 'ticket_refresh',
  node_switch: 'switch',
  mode_switch: 'switch',
  self_heal: 'heal',
  net_reconnect: 'net_reconnect',
  close: 'close',
  test: 'isolated_test',
};

/** A tunnel may be up while no TCP gets through it. The self-check finds that out, and a new tunnel heals it. */
export function healStory(context: DashboardContext): { start(): Stop } {
  const { store, events } = context;
  const session = createHealSession(context);
  const evaluation = createEvaluation(context, session);
  const { enqueueVpn413Report, requestVpn413Reevaluation, recheckDeferredVpn413OnForeground } = evaluation;

  function start(): Stop {
    const engine = vedo();
    engine.setTunTcpSelfcheckListener(session.vpn413HealOwner, (report) => enqueueVpn413Report(report, 'selfcheck'));
    // Among closes only a terminal one resets the session. After any other the counts must last,
    // or the limit on consecutive heals would start from 0 again.
    return stopAll(
      events.on('sessionBegins', ({ attemptId }) => session.resetVpn413Session(attemptId)),
      events.on('closed', ({ isTerminal }) => isTerminal && session.resetVpn413Session(null)),
      events.on('lost', () => void (session.state.vpn413Deferred = null)),
      events.on('rebuildEnded', ({ road }) => requestVpn413Reevaluation(AFTER[road])),
      events.on('appState', ({ state }) => state === 'active' && recheckDeferredVpn413OnForeground()),
      store.watch(isConnected, (isUp) => isUp && requestVpn413Reevaluation('connected')),
      () => {
        // Clearing takes the same owner object that set the listener.
        engine.clearTunTcpSelfcheckListener(session.vpn413HealOwner);
        session.dropPending('session_end');
      },
    );
  }

  return { start };
}

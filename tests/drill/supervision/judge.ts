import { currentAppState } from '@/tests/platform/app-state';
import { setOutsideTimeout } from '@/tests/platform/timers';
import { connectionManager } from '@/utils/connection-manager';
import { isCarried, lineOf } from '@/utils/dashboard/view/line';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows';
import { reconnectManager } from '@/utils/reconnect-manager';
import { isAtWork } from './moves';
import type { Phone, Screen } from './phone';

const LOOK_EVERY_MS = 1_000;
/** So many looks in a row the screen may lag behind the engine. */
const LOOKS_UNTIL_A_LIE = 11;

export const isUp = ({ engine }: Phone): boolean => engine.state().status === 'connected';

const judge = (rule: string, facts: object, expected: object) =>
  expect({ rule, ...facts }).toMatchObject({ rule, ...expected });

function expectSameNode(phone: Phone, { store }: Screen): void {
  const { connectedRegion, connectedNodeName } = store.get();
  const { nodeId } = connectionManager.getCurrentConnection() ?? {};
  const facts = {
    engine: phone.engine.state().running?.nodeName,
    supervisor: reconnectManager.supervisedNode,
    recorded: connectedRegion === MERGED_VLESS_ID ? MERGED_VLESS_ID : nodeId,
    backend: phone.presentOn(),
  };
  judge('all name the same node', facts, {
    engine: connectedNodeName,
    supervisor: { regionId: connectedRegion, nodeName: connectedNodeName },
    recorded: connectedRegion,
    backend: [nodeId],
  });
}

/** `sent` is counted over the longest period. */
export function expectHeartbeats(phone: Phone, sent: number): void {
  if (reconnectManager.state === 'connected' && isUp(phone)) {
    judge('a supervised tunnel sends heartbeats', { areSent: sent > 0 }, { areSent: true });
  }
}

/** Whether the screen shows a tunnel; null while it leaves that open, something is under way, or nobody looks. */
function shownAtRest(phone: Phone): boolean | null {
  const screen = phone.screen();
  if (!screen || currentAppState() !== 'active' || isAtWork(phone)) return null;
  const line = lineOf(screen.store.get(), screen.inputs.get());
  return isCarried(line) || (line === 'down' ? false : null);
}

/** Notes every second when the screen has long said something else than the engine does. */
export function judgeEverySecond(phone: Phone, offences: string[]): void {
  let looksAtALie = 0;
  function judge(): void {
    const shown = shownAtRest(phone);
    // A supervisor that has given up leaves the engine as it is.
    const isLie = shown !== null && shown !== isUp(phone) && reconnectManager.state !== 'failed';
    looksAtALie = isLie ? looksAtALie + 1 : 0;
    if (looksAtALie === LOOKS_UNTIL_A_LIE) {
      const minute = new Date().toISOString().slice(14, 19);
      offences.push(`${minute} the tunnel was ${shown ? 'down' : 'up'}, and the screen said otherwise`);
    }
    setOutsideTimeout(judge, LOOK_EVERY_MS);
  }
  judge();
}

/** What must hold once the phone has been left alone for some minutes. */
export function expectTruthAtRest(phone: Phone, screen: Screen): void {
  const state = screen.store.get();
  const { isVpnConnected, reconnectState } = state;
  const supervisor = reconnectManager.state;
  const atRest = { running: null, isSwitchingNode: false, switchDebouncing: false, logoutBusy: false };
  judge(
    'nothing is busy for ever',
    { ...state, running: screen.rebuild.running(), isLocked: connectionManager.isSwitchInFlight() },
    { ...atRest, running: null, isLocked: false, reconnectState: expect.stringMatching(/^(idle|connected|failed)$/) },
  );
  judge("the screen knows the supervisor's state", { reconnectState }, { reconnectState: supervisor });

  const facts = { isUp: isUp(phone), isVpnConnected, supervisor, backend: phone.presentOn() };
  if (phone.isMeantDown()) {
    // A protocol test whose own close fails leaves its tunnel, which the screen must then show.
    const isLeft = phone.hasCloseFailed() && facts.isUp;
    judge('a stop holds', facts, { isUp: isLeft, supervisor: 'idle', backend: [] });
  }
  // "failed" does not close the engine, and shows no tunnel whatever that runs.
  if (supervisor !== 'failed' || !facts.isUp) judge('the screen tells the truth', facts, { isVpnConnected: facts.isUp });
  // An engine that stops by itself starts no reconnect: supervisor and backend wait for the next check.
  if (supervisor === 'connected' && facts.isUp) expectSameNode(phone, screen);
  // The supervisor is stopped before a close, and a tunnel that outlives the close gets none again.
  if (supervisor === 'idle' && !phone.hasCloseFailed()) {
    judge('no supervisor, no connection', facts, { isUp: false, backend: [] });
  }
}

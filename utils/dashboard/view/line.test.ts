/*
 * Plays connections through against a scripted service and engine, and checks in which order
 * `lineOf` passes through its states. A connected dashboard is opened before each test and left
 * after it. A test sets up a delay or fault, starts an action without waiting for it, and then
 * lets `linesOf` sample the line once a second while time passes.
 */
import { connectDashboard, type ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { vedo } from '@/utils/tunnel/engine';
import type { WarmResumePhase } from '../inputs';
import { lineOf, type LineState } from './line';

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

const line = () => lineOf(screen.store.get(), screen.inputs.get());

/** Every line that is shown in the next seconds, each once. */
async function linesOf(seconds: number): Promise<LineState[]> {
  // The first sample comes before any time passes. Only neighbours are merged, so a state that
  // returns is listed again, and one that comes and goes between two samples is missed.
  const lines = [line()];
  for (let second = 0; second < seconds; second++) {
    await pass(1_000);
    if (lines.at(-1) !== line()) lines.push(line());
  }
  return lines;
}

/** As on a screen: making sure of a tunnel begins with a return, and speaks up after two seconds. */
function makeSureOnReturn(): void {
  const enter = (phase: WarmResumePhase) =>
    screen.hear({ warmResume: { phase, begin, confirm: rest, recover: () => undefined, cancel: rest } });
  // `enter` reads `rest` only when it runs, and the first run is the call at the end, when `rest`
  // is set.
  const rest = () => enter('idle');
  function begin(shouldRun: boolean): boolean {
    if (shouldRun) enter('recovering');
    return shouldRun;
  }
  rest();
}

test('a tunnel that is healed is shown as coming back while it is down, and a quick renewal is not seen', async () => {
  screen.service.faults.set(TICKET_ROUTE, { delayMs: 20_000, times: 1 });
  screen.engine.connections('broken', 'ok');
  vedo().runTunTcpSelfcheckNow('foreground_recheck');
  expect(await linesOf(60)).toEqual(['protected', 'restoring', 'protected']);
  void screen.actions.ticket.performMemberTicketRefresh('invalid');
  // `lineOf` gives 'restoring' while a ticket is awaited or refreshed, so this list means that no
  // sample fell into the renewal.
  expect(await linesOf(10)).toEqual(['protected']);
});

test('a tunnel that the system has ended is down a few seconds after the return, whatever was being made sure of', async () => {
  makeSureOnReturn();
  changeAppState('background');
  screen.engine.stopTunnel('revoked');
  changeAppState('active');
  // 'down' needs the phase back at 'idle' as well: a lost connection in another phase still reads
  // 'restoring'.
  expect(await linesOf(5)).toEqual(['restoring', 'down']);
});

test('a second tap on the disconnect changes nothing while the tunnel closes', async () => {
  screen.engine.playNext('boxClose', { delayMs: 5_000 });
  for (let taps = 0; taps < 2; taps++) void screen.actions.close.handleUserDisconnect();
  expect(await linesOf(10)).toEqual(['disconnecting', 'down']);
});

test('a switch says that the old tunnel is gone once its open takes long', async () => {
  screen.engine.playNext('boxOpen', { delayMs: 5_000 });
  screen.actions.switch.handleKeloSelectNode(104);
  // The first 'protected' is sampled right after the tap. 'switching' turns into 'crossing' once
  // `isTunnelAway` is set, and the slow open holds it there long enough to be sampled.
  expect(await linesOf(10)).toEqual(['protected', 'switching', 'crossing', 'protected']);
});

test.each<[string, () => void]>([
  ['connect', () => void screen.actions.connect.handleStart()],
  ['switch', () => screen.actions.switch.handleKeloSelectNode(104)],
])('a tunnel that the system ends in the last step of its %s is soon shown as down', async (road, begin) => {
  // Time passes alongside the disconnect, not after it, so that timers it waits for can fire.
  if (road === 'connect') await Promise.all([screen.actions.close.handleUserDisconnect(), pass(5_000)]);
  screen.engine.playNext('resetNetworkStack', { delayMs: 4_000 });
  begin();
  await pass(3_000);
  expect(screen.engine.state().status).toBe('connected');
  screen.engine.stopTunnel('revoked');
  await pass(2_000);
  // Sampling begins five seconds after the start, past the four-second reset. 'unsure' needs
  // `running` to be null; with an action still running, the missing tunnel would read 'restoring'.
  expect(await linesOf(5)).toEqual(['protected', 'unsure', 'down']);
});

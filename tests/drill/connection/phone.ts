/*
 * Runs the app's real sign-in, dashboard and tunnel code against a played service and a simulated
 * engine, and writes what must not happen into `offences`. Opens pass through a subclass of the
 * app's engine that judges them first, while dashboard events and toasts keep `wish` and `pick` up
 * to date. The auth store decides whether there is a screen: a session mounts the dashboard, its
 * end takes it away. `isInDoubt`, `isTested` and `closesThatWaitedOut` are shared by these
 * listeners, so the order in which each reads and sets them matters.
 */
import { VEdo } from '@/libs/vedo';
import { boxEvents } from '@/platform/native-modules';
import { playService } from '@/tests/fixtures/played-service';
import { currentAppState } from '@/tests/platform/app-state';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { SEEDED_MEMBER } from '@/tools/service/backend';
import { auth } from '@/utils/account/auth';
import { asRecord } from '@/utils/common/check';
import { stopAll, type Stop } from '@/utils/common/timers';
import { dashboardOfSession } from '@/utils/dashboard/session';
import { isConnected } from '@/utils/dashboard/state';
import { joinServices } from '@/utils/launch/join';
import { loginMember } from '@/utils/member-api';
import { MemberConnectError } from '@/utils/member-connection/connect';
import { onIsolatedTest } from '@/utils/diagnostics/isolated-test';
import { PublicIpReading } from '@/utils/probes/public-ip';
import { provideEngine, type OpenOrigin } from '@/utils/tunnel/engine';
import { registerTimerWindowHeadlessTask } from '@/utils/tunnel/timer-window';
import { setTunnelLockReporter } from '@/utils/tunnel/tunnel-op';
import { followPick } from './pick';
import { followWish, SYSTEM } from './wish';

/**
 * Compared as a whole with the text of each toast, so it has to match the app's wording exactly.
 */
const STOP_FAILED_TOAST = '停止失敗，重試中';
/**
 * Given to `wish.end` and looked for again in `showToast`, which must tell the member's own stop
 * from other endings.
 */
const STOP = 'the member';
/**
 * `whyStillLost` accepts these too, as reasons for a tunnel that stays down.
 */
export const SERVICE_REFUSALS = ['NO_ENTITLEMENT', 'CONCURRENT_CONNECTION_LIMIT'];

/** Shows the phone's address, as the home page does. Returns what ends that. */
function followPublicIp({ store, inputs }: ReturnType<typeof dashboardOfSession>): Stop {
  // The arrow puts off reading `tell`, which is declared below and does not exist yet at this
  // point.
  const reading = new PublicIpReading(() => tell());
  const { forget, refetch, refetchOnce } = reading;
  const tell = () => inputs.set({ publicIp: { ...reading.getState(), forget, refetch, refetchOnce } });
  tell();
  const follow = () => reading.follow(store.get().isVpnConnected);
  follow();
  return stopAll(store.watch(isConnected, follow), reading.stop.bind(reading));
}

/** A member's phone with the real sign-in and dashboard, which notes every open that should not have been. */
export function startPhone(offences: string[]) {
  const service = playService();
  const engine = startSimulatedEngine(undefined, service.state.tickets);
  // Holds eras, not opens. If an open hangs in era 0 and a close gives up waiting for it, the next
  // open belongs to era 1 and is no overlap; a second one in era 1 is.
  const opensUnderWay = new Set<number>();
  /** The app has called the engine since it showed the last tunnel: should there be none, that may be its own doing. */
  let isInDoubt = false;
  let screen: (ReturnType<typeof dashboardOfSession> & { close(): void }) | null = null;
  // A remount may get the same dashboard again. Its events are then not listened to twice, which
  // would count each of them double.
  const known = new WeakSet<object>();
  const toasts: string[] = [];
  /** A close does not wait for ever for an open that hangs, and what comes after it does not wait either. */
  let closesThatWaitedOut = 0;
  const wish = followWish(offences);
  const pick = followPick(service.state.nodes, () => engine.state().running?.nodeName);
  /** A protocol test has the tunnel. */
  let isTested = false;

  class WatchedEngine extends VEdo {
    override async open(options?: { origin?: OpenOrigin }): Promise<unknown> {
      // Kept for the whole open, so that its end removes its own entry even if the count has gone
      // up meanwhile.
      const era = closesThatWaitedOut;
      if (opensUnderWay.has(era)) offences.push(`${options?.origin} overlapped another open`);
      const isOfTest = options?.origin === 'diagnostic';
      if (isTested && !isOfTest) offences.push(`${options?.origin} opened over a protocol test`);
      if (isOfTest && screen?.store.get().isVpnConnected) offences.push('a protocol test ran under a shown tunnel');
      // Judged before the engine is called, by what the member wants at that moment. A protocol
      // test needs no wish of his.
      if (!isOfTest) wish.judgeOpen(String(options?.origin));
      opensUnderWay.add(era);
      return super.open(options).finally(() => opensUnderWay.delete(era));
    }

    override setProfile(...args: Parameters<VEdo['setProfile']>): Promise<void> {
      // Set before the call goes out, so that a tunnel lost while it runs already counts as
      // perhaps the app's own doing.
      isInDoubt = true;
      return super.setProfile(...args);
    }

  }

  function showToast(text: string): void {
    toasts.push(text);
    pick.hearToast(text);
    // Taps again for the member only if his own stop had ended the wish; after a sign-out or a
    // stop by the system this toast changes nothing there.
    if (text === STOP_FAILED_TOAST && wish.endedBy() === STOP) wish.tap();
  }

  function beginConnect(): void {
    wish.judgeConnect();
    pick.beginConnect();
  }

  // An offence needs all three: the app in the background, no engine call of its own since the
  // last tunnel, and no refusal by the service. The wish hears of the loss in any case.
  function lose({ error }: { error: unknown }): void {
    const isRefused = error instanceof MemberConnectError && SERVICE_REFUSALS.includes(error.errorCode);
    if (currentAppState() === 'background' && !isInDoubt && !isRefused) {
      offences.push(`a tunnel was given up in the pocket that the service had not refused: ${String(error)}`);
    }
    wish.lose();
  }

  function noteUp(): void {
    isInDoubt = false;
    wish.noteUp();
  }

  function unmount(): void {
    screen?.close();
    screen = null;
  }

  function mount(): void {
    const dashboard = dashboardOfSession();
    const { held, inputs, events, actions } = dashboard;
    inputs.set({ token: auth.getState().session?.token ?? null, showToast });
    if (!known.has(events)) {
      known.add(events);
      // The app also stops for reasons of its own, and those leave the member's wish as it is.
      events.on('stopRequested', () => held.lastStopCause === 'user' && wish.end(STOP));
      events.on('lost', lose);
      events.on('opened', noteUp);
      events.on('adopted', noteUp);
      // Other roads leave the pick alone. A first connect makes it count from now on, and a close
      // puts it off until the next connect.
      events.on('rebuildBegan', ({ road }) => {
        if (road === 'first_connect') beginConnect();
        if (road === 'close') pick.beginStop();
      });
    }
    const hide = dashboard.show();
    const stopAsking = followPublicIp(dashboard);
    screen = { ...dashboard, close: () => void [stopAsking(), hide()] };
    actions.follow.handleFocus();
  }

  const session = new WatchedEngine();
  // Taken before the spy is in place, since calling `session.close` from within the mock would
  // call the mock again without end. It runs without a receiver here, so it must not depend on
  // `this`.
  const { close } = session;
  jest.spyOn(session, 'close').mockImplementation((...args) => {
    isInDoubt = true;
    return close(...args);
  });
  provideEngine(session);
  joinServices();
  setTunnelLockReporter(
    ({ event, label }) => void (event === 'wait_timeout' && label !== 'open' && closesThatWaitedOut++),
  );
  registerTimerWindowHeadlessTask();
  onIsolatedTest((moment) => {
    // Looks at the flag from the moment before, and so has to come ahead of the line that changes
    // it.
    if (isTested && screen?.store.get().isVpnConnected) offences.push("a protocol test's tunnel was adopted");
    isTested = moment === 'takesTunnel';
  });
  boxEvents()?.addListener('VPNLifecycle', (event) => {
    if (asRecord(event)?.['reason'] !== 'revoked') return;
    wish.giveWay();
    // A revoked tunnel ends the wish only if the app had not touched the engine since the last one
    // came up and the tunnel was not lost already.
    if (!isInDoubt && !wish.isLost()) wish.end(SYSTEM);
  });
  // As the app's layout does: the dashboard is there for as long as the session is.
  auth.subscribe(() => {
    // A change within the same session finds the screen there and mounts no second one.
    if (auth.getState().session) return void (screen ?? mount());
    unmount();
    wish.end('the sign-out');
    pick.forget();
  });

  return {
    service,
    engine,
    // A function, because `screen` is replaced on each mount; a plain value would stay at what it
    // was when the phone started.
    screen: () => screen,
    wish,
    pick,
    toasts,
    isTested: () => isTested,
    membership: service.state.memberships.of(service.state.accounts.named(SEEDED_MEMBER.username)),
    unmount,

    remount(): void {
      if (!screen) return;
      unmount();
      wish.letGo('its last screen was closed');
      mount();
    },

    async signIn(): Promise<void> {
      const { ok, data } = await loginMember(SEEDED_MEMBER);
      // Asked after the wait, as another sign-in may have finished in the meantime.
      if (ok && !auth.getState().session) await auth.signInMember(data);
    },

    /** One that fails leaves the member signed in. */
    signOut(): Promise<void> {
      // Comes first, so that a tunnel still running during the sign-out is not held against the
      // pick.
      pick.beginStop();
      return auth.signOut().catch(() => undefined);
    },
  };
}

export type Phone = ReturnType<typeof startPhone>;

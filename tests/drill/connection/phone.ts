import { VEdo } from '@/libs/vedo';
import { playService } from '@/tests/fixtures/played-service';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { SEEDED_MEMBER } from '@/tools/service/backend';
import { auth } from '@/utils/account/auth';
import { dashboardOfSession } from '@/utils/dashboard/session';
import { joinServices } from '@/utils/launch/join';
import { loginMember } from '@/utils/member-api';
import { onIsolatedTest } from '@/utils/diagnostics/isolated-test';
import { provideEngine, type OpenOrigin } from '@/utils/tunnel/engine';
import { registerTimerWindowHeadlessTask } from '@/utils/tunnel/timer-window';
import { setTunnelLockReporter } from '@/utils/tunnel/tunnel-op';

const STOP_FAILED_TOAST = '停止失敗，重試中';

/** A member's phone with the real sign-in and dashboard, which notes every open that should not have been. */
export function startPhone(offences: string[]) {
  const service = playService();
  const engine = startSimulatedEngine(undefined, service.state.tickets);
  const opensUnderWay = new Set<number>();
  let screen: (ReturnType<typeof dashboardOfSession> & { close(): void }) | null = null;
  const known = new WeakSet<object>();
  /** A close does not wait for ever for an open that hangs, and what comes after it does not wait either. */
  let closesThatWaitedOut = 0;
  /** The member has stopped or signed out, and nobody has told him that this failed. */
  let isMeantDown = false;
  /** The app has given a tunnel up that nobody had stopped. */
  let isLost = false;
  /** A protocol test has the tunnel. */
  let isTested = false;

  class WatchedEngine extends VEdo {
    override async open(options?: { origin?: OpenOrigin }): Promise<unknown> {
      const era = closesThatWaitedOut;
      if (opensUnderWay.has(era)) offences.push(`${options?.origin} overlapped another open`);
      const isOfTest = options?.origin === 'diagnostic';
      if (isTested && !isOfTest) offences.push(`${options?.origin} opened over a protocol test`);
      if (isOfTest && screen?.store.get().isVpnConnected) offences.push('a protocol test ran under a shown tunnel');
      if (isMeantDown && !isOfTest) offences.push(`${options?.origin} opened after a stop`);
      opensUnderWay.add(era);
      return super.open(options).finally(() => opensUnderWay.delete(era));
    }
  }

  function unmount(): void {
    screen?.close();
    screen = null;
  }

  function mount(): void {
    const dashboard = dashboardOfSession();
    const { held, inputs, events, actions } = dashboard;
    const showToast = (text: string) => void (text === STOP_FAILED_TOAST && (isMeantDown = false));
    inputs.set({ token: auth.getState().session?.token ?? null, showToast });
    if (!known.has(events)) {
      known.add(events);
      events.on('stopRequested', () => void (isMeantDown = held.lastStopCause === 'user'));
      events.on('lost', () => void (isLost = true));
      events.on('opened', () => void (isLost = false));
      events.on('rebuildBegan', ({ road }) => void (isMeantDown &&= road !== 'first_connect'));
    }
    screen = { ...dashboard, close: dashboard.show() };
    actions.follow.handleFocus();
  }

  provideEngine(new WatchedEngine());
  joinServices();
  setTunnelLockReporter(
    ({ event, label }) => void (event === 'wait_timeout' && label !== 'open' && closesThatWaitedOut++),
  );
  registerTimerWindowHeadlessTask();
  onIsolatedTest((moment) => {
    if (isTested && screen?.store.get().isVpnConnected) offences.push("a protocol test's tunnel was adopted");
    isTested = moment === 'takesTunnel';
  });
  // As the app's layout does: the dashboard is there for as long as the session is.
  auth.subscribe(() => {
    if (auth.getState().session) return void (screen ?? mount());
    unmount();
    isMeantDown = true;
    isLost = false;
  });

  return {
    service,
    engine,
    screen: () => screen,
    isMeantDown: () => isMeantDown,
    isLost: () => isLost && !isMeantDown,
    membership: service.state.memberships.of(service.state.accounts.named(SEEDED_MEMBER.username)),
    unmount,

    remount(): void {
      if (!screen) return;
      unmount();
      mount();
    },

    async signIn(): Promise<void> {
      const { ok, data } = await loginMember(SEEDED_MEMBER);
      if (ok && !auth.getState().session) await auth.signInMember(data);
    },

    /** One that fails leaves the member signed in. */
    signOut: (): Promise<void> => auth.signOut().catch(() => undefined),
  };
}

export type Phone = ReturnType<typeof startPhone>;

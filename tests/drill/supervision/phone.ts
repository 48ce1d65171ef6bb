import { VEdo } from '@/libs/vedo';
import { DEVELOPMENT_PLAIN_ACCOUNT } from '@/settings/development';
import { playPlainUser } from '@/tests/fixtures/plain-user';
import type { SeededUser } from '@/tools/service/plain';
import { auth } from '@/utils/account/auth';
import { getDeviceId } from '@/utils/connection-manager';
import { extractClientPermissions } from '@/utils/credentials/jwt';
import { createDashboard } from '@/utils/dashboard';
import { legacyView } from '@/utils/dashboard/legacy/view';
import { joinServices } from '@/utils/launch/join';
import { setGlobalPromptManager } from '@/utils/notices/prompt';
import { onIsolatedTest } from '@/utils/diagnostics/isolated-test';
import { reconnectManager } from '@/utils/reconnect-manager';
import { provideEngine, type OpenOrigin } from '@/utils/tunnel/engine';
import { registerTimerWindowHeadlessTask } from '@/utils/tunnel/timer-window';

const STOP_FAILED_TOASTS = ['停止失敗，重試中', '登出失敗，請稍後再試'];

function createScreen() {
  const dashboard = createDashboard();
  const { store, inputs, actions } = dashboard;
  return { ...dashboard, view: () => legacyView({ state: store.get(), inputs: inputs.get(), actions }) };
}

export type Screen = ReturnType<typeof createScreen>;

/** A user's phone with the real sign-in, dashboard and managers, which notes every open that should not have been. */
export async function startPhone(username: SeededUser, offences: string[]) {
  const world = await playPlainUser(username);
  const { nodes } = world.plain;
  // So that there is another protocol to put first, wherever the tunnel is.
  for (const id of [201, 202]) nodes.withId(id).config['protocols'] = nodes.withId(205).config['protocols'];
  const deviceId = await getDeviceId();
  let screen: Screen | null = null;
  let closeScreen = (): void => undefined;
  /** The connection has been ended for good, and nobody has told the user that this failed. */
  let isMeantDown = true;
  /** Since the last supervised connect the engine has refused a close, or has been too slow with it. */
  let hasCloseFailed = false;
  let isTested = false;
  let signingOut: Promise<void> | undefined;

  class WatchedEngine extends VEdo {
    private lastLoad: Promise<unknown> = Promise.resolve();

    /** The app counts on the native part to take loads in their order, which one that is played slow does not. */
    override setProfile(...args: Parameters<VEdo['setProfile']>): Promise<void> {
      const load = this.lastLoad.then(() => super.setProfile(...args));
      this.lastLoad = load.catch(() => undefined);
      return load;
    }

    override open(options?: { origin?: OpenOrigin }): Promise<unknown> {
      const isOfTest = options?.origin === 'diagnostic';
      if (isTested && !isOfTest) offences.push('opened over a protocol test');
      if (isMeantDown && !isOfTest) offences.push('opened after a stop');
      return super.open(options);
    }
  }

  function showToast(text: string): void {
    if (!STOP_FAILED_TOASTS.includes(text)) return;
    isMeantDown = false;
    hasCloseFailed = true;
  }

  function unmount(): void {
    closeScreen();
    closeScreen = () => undefined;
    screen = null;
  }

  /** As the app's layout does: the dashboard is there for as long as the session is. */
  function followSignIn(): void {
    const token = auth.getState().session?.token;
    if (!token) {
      isMeantDown = true;
      return unmount();
    }
    const signedIn = { token, permissions: extractClientPermissions(token) };
    if (screen) return screen.inputs.set(signedIn);
    const own = (screen = createScreen());
    const { store, inputs, events, actions } = own;
    inputs.set({ ...signedIn, showToast, signOut: () => (signingOut = auth.signOut()) });
    events.on('stopRequested', () => void (isMeantDown = true));
    // A slow close may end after the next sign-in.
    events.on('closed', ({ isTerminal }) => void (isMeantDown ||= isTerminal && screen === own));
    events.on('rebuildBegan', ({ road }) => void (isMeantDown &&= road !== 'first_connect'));
    store.watch(
      ({ isSwitchingNode }) => isSwitchingNode,
      (isSwitching) => void (isMeantDown &&= !isSwitching),
    );
    events.on('rebuildEnded', ({ road }) => {
      if (road === 'first_connect') hasCloseFailed &&= reconnectManager.state === 'idle';
    });
    screen.show();
    closeScreen = screen.end;
    actions.follow.handleFocus();
  }

  const session = new WatchedEngine();
  const { close } = session;
  jest.spyOn(session, 'close').mockImplementation((...args) =>
    close(...args).catch((error: unknown) => {
      hasCloseFailed = true;
      throw error;
    }),
  );
  provideEngine(session);
  joinServices();
  registerTimerWindowHeadlessTask();
  setGlobalPromptManager((prompt) => prompt.settle({ actionKey: 'ok', checkboxChecked: false }));
  onIsolatedTest((moment) => void (isTested = moment === 'takesTunnel'));
  auth.subscribe(followSignIn);
  const stopAuth = auth.start();

  return {
    ...world,
    screen: () => screen,
    isMeantDown: () => isMeantDown,
    hasCloseFailed: () => hasCloseFailed,
    /** The rows on which the backend counts this phone as connected. */
    presentOn: () => world.plain.presence.all().flatMap((one) => (one.deviceId === deviceId ? [one.nodeId] : [])),

    /** Nobody signs in and connects within the last close of a sign-out, which finds the engine down. */
    async signIn(): Promise<void> {
      await signingOut?.catch(() => undefined);
      if (!screen) await auth.signIn(username, DEVELOPMENT_PLAIN_ACCOUNT.password);
    },

    /** The sign-in ends too, as it lives on without a screen. */
    switchOff(): void {
      unmount();
      stopAuth();
      void auth.signOut();
    },
  };
}

export type Phone = Awaited<ReturnType<typeof startPhone>>;

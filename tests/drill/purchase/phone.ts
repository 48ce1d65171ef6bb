/*
 * Runs the app as one process after another on a simulated phone, and puts the drill's clock,
 * service and judge behind its storage, network, browser and toasts. The variable `run` names the
 * live process; storage, replies and toasts compare it with the run they belong to, so setting it
 * to null cuts an app off in mid-step. A start passes through launch, then takeTokens, then
 * mountLayout, and only the last gives the run a router. Until then whenRunning waits and seen
 * gives null. Device, clock error and both stores belong to the phone and carry over from one run
 * to the next.
 */
import type { HttpFetch } from '@/platform/http-core';
import { runtimeConfig } from '@/platform/simulated/box';
import { never } from '@/tools/service/delivery';
import type { Account, Device } from '@/tools/service/devices';
import type { Answer, ServiceRequest } from '@/tools/service/exchange';
import { fetchWithoutSocket } from '@/tools/service/socketless';
import { isoTime } from '@/tools/service/world';
import type { Judge } from './judge';
import { startProcess, type App } from './process';
import { playRouter, type PlayedRouter } from './router';
import type { Scene } from './scene';

/**
 * Each storage call takes effect this long after it is made: a write begun 3 ms before a kill
 * leaves no trace, one begun 5 ms before it is kept.
 */
const STORAGE_MS = 4;
const ONE_WAY_MS = 40;
/** An app that dies sooner after a reply has not stored it. */
const TAKING_IN_MS = 20;
const RESTART_MS = 1_500;

/** What becomes of a request besides what the service makes of it. */
export interface Passage {
  isLost?: boolean;
  /** The service has done its work, and its reply is on the way. */
  worked?(): void;
}

interface PhoneOptions {
  scene: Scene;
  judge: Judge;
  hasWebView: boolean;
  random: () => number;
  note(text: string): void;
  /**
   * Called before the request leaves, and may kill the app at once. Unless the passage is lost,
   * the request still reaches the service then, and only the reply is dropped.
   */
  onRequest(request: ServiceRequest): Passage;
  onBrowser(url: string): void;
  /** After a start or a sign-in. */
  onEntry(): void;
}

interface Run {
  app: App;
  timers: ReturnType<typeof startProcess>['timers'];
  /** Null while nobody is signed in. */
  router: PlayedRouter | null;
  /** Ends of the layout's effects. */
  cleanups: ((() => void) | undefined)[];
}

/** A phone whose storage outlives the app. A killed app hears nothing more, and what it began to write is lost. */
export function createPhone({ scene, judge, hasWebView, random, note, ...told }: PhoneOptions) {
  const { clock, service, world } = scene;
  const [stored, secrets] = [new Map<string, string>(), new Map<string, string>()];
  let run: Run | null = null;
  let isInFront = true;
  // While set, `seen` gives null, and `kill` and `leaveFor` do nothing, so the change of accounts
  // runs to its end in one process.
  let isChangingMember = false;
  let device: Device | null = null;
  let clockErrorMs = 0;

  // Only what the app reads as the time is shifted; its timers run on the drill's clock. With an
  // error of -60_000 a timer of 5 seconds still takes 5 seconds, though the app reads a minute too
  // early.
  const now = () => clock.now() + clockErrorMs;

  function storage(kept: Map<string, string>, isAlive: () => boolean) {
    // If the app has died meanwhile, the work is not done and the promise stays pending for good,
    // so code that awaits it goes no further.
    const later = <T>(work: () => T) =>
      new Promise<T>((resolve) => void clock.setTimer(() => isAlive() && resolve(work()), STORAGE_MS));
    const touch = <T>(key: string, work: () => T) =>
      later(() => {
        // The work comes first, so that the judge is given the value that the call leaves behind.
        // Reads are reported too, secrets are not.
        const result = work();
        if (kept === stored) judge.touched(key, stored.get(key));
        return result;
      });
    const remove = (key: string) => touch(key, () => void kept.delete(key));
    return {
      get: (key: string) => touch(key, () => kept.get(key) ?? null),
      set: (key: string, value: string) => touch(key, () => void kept.set(key, value)),
      keys: () => later(() => [...kept.keys()]),
      removeMany: (keys: string[]) => Promise.all(keys.map(remove)),
      remove,
      delete: remove,
    };
  }

  function transport(own: Run): HttpFetch {
    const carry: Answer = async (request) => {
      if (run !== own) return never();
      const { isLost, worked } = told.onRequest(request);
      judge.sent(request);
      if (isLost) return never();
      await clock.sleep(ONE_WAY_MS);
      const reply = await service.answer(request);
      // The service has answered but the app knows nothing yet: a kill here drops the reply, while
      // what the service did stands.
      worked?.();
      await clock.sleep(ONE_WAY_MS);
      if (run !== own) return never();
      if (request.signal.aborted) return reply;
      judge.heard(request, reply);
      clock.setTimer(() => run === own && judge.tookIn(request, reply), TAKING_IN_MS);
      return reply;
    };
    return fetchWithoutSocket(carry, world);
  }

  function openBrowser(own: Run, url: string): void {
    judge.pageOpened(isInFront ? own.router?.front()?.path : 'another app');
    told.onBrowser(url);
  }

  /** The layout's own hooks run; React's part is no more than to call their effects. */
  function mountLayout(own: Run): void {
    // The router has to exist before the effects run: the `expo-router` door silently drops a
    // navigation while it is null.
    own.router = playRouter(own.app, note);
    told.onEntry();
    own.app.usePaymentSwitchSync(true);
    own.app.useColdRecovery(true);
  }

  function launch(): Run {
    // The null test has to come first: while startProcess loads the modules, `own` has no value
    // yet and reading it would throw.
    const isAlive = (): boolean => run !== null && run === own;
    const logApp = (_: string, message: string, data: unknown) => {
      if (process.env['DRILL_LOG'] && isAlive()) note(`    ${message} ${JSON.stringify(data) ?? ''}`.slice(0, 200));
    };
    const doors = {
      '@/platform/key-value': { keyValue: storage(stored, isAlive) },
      '@/platform/secure-store': { secureStore: storage(secrets, isAlive) },
      '@/platform/open-url': { openUrl: async (url: string) => void (isAlive() && openBrowser(own, url)) },
      '@/platform/web-view-probe': { nativeWebViewState: () => (hasWebView ? 'ok' : 'no_module') },
      '@/utils/logger': { logApp, logger: { logApi: () => undefined } },
      '@/utils/fire-marker': { fireMarker: () => undefined },
      '@/utils/logs/report': { reportLogs: async () => undefined, provideReportSources: () => undefined },
      'expo-router': { router: { navigate: (to: string) => own.router?.navigate(to) } },
      react: { useEffect: (effect: () => (() => void) | undefined) => own.cleanups.push(effect()) },
    };
    const own: Run = { ...startProcess({ clock, now, random, doors, isAlive }), router: null, cleanups: [] };
    run = own;
    const { app } = own;
    // An app killed in the background left this false, and leaveFor does not set it for a new
    // process; without this line whenRunning would wait forever.
    isInFront = true;
    app.native.box = { rc: runtimeConfig({}) };
    app.setHttpFetch(transport(own));
    app.setGlobalToastManager((text, type) => isAlive() && judge.toasted(text, type));
    return own;
  }

  /** Each start and each return gets fresh ones: an app that dies while it renews old ones has to sign in again. */
  async function takeTokens({ app: { tokenManager } }: Run): Promise<void> {
    if (!device) return;
    const { token, refreshToken } = service.state.devices.issueTokens(device);
    await Promise.all([tokenManager.setMemberToken(token), tokenManager.setMemberRefreshToken(refreshToken)]);
  }

  async function restart(): Promise<void> {
    note('the app starts');
    const own = launch();
    if (!(await own.app.tokenManager.getMemberToken())) return;
    await takeTokens(own);
    mountLayout(own);
  }

  async function whenRunning(): Promise<Run> {
    while (!run?.router || !isInFront) await clock.sleep(100);
    return run;
  }

  async function signIn(own: Run, account: Account): Promise<void> {
    device = service.state.devices.add(account, { deviceId: await own.app.getDeviceFingerprint() });
    note(`${account.username} signs in`);
    judge.signedIn(account);
    await takeTokens(own);
    mountLayout(own);
  }

  return {
    whenRunning,
    /** What the member has before him; null while the app is away or nobody is signed in. */
    seen: () => (run?.router && isInFront && !isChangingMember ? { ...run, router: run.router } : null),
    begin: (account: Account) => signIn(launch(), account),

    async changeMember(account: Account, pauseMs: number): Promise<void> {
      const own = await whenRunning();
      isChangingMember = true;
      note('the member signs out');
      await own.app.tokenManager.clearMemberToken();
      own.router?.close();
      own.router = null;
      own.cleanups.splice(0).forEach((cleanup) => cleanup?.());
      await clock.sleep(pauseMs);
      await signIn(own, account);
      isChangingMember = false;
    },

    /** Wrong by so much, until it is set again. */
    setClock(errorMs: number): void {
      if (errorMs === clockErrorMs) return;
      note(`the phone's clock is set ${errorMs < clockErrorMs ? 'back' : 'forward'}, to ${isoTime(clock.now() + errorMs)}`);
      // The judge gets the step, not the total: from an error of 60_000 back to 0 it hears
      // -60_000.
      judge.clockSet(errorMs - clockErrorMs);
      clockErrorMs = errorMs;
    },

    /** The member starts it again a moment later. */
    kill(awayMs = RESTART_MS): void {
      // A second kill during the absence changes nothing; the restart that the first one set
      // stands.
      if (!run || isChangingMember) return;
      note('the app is killed');
      run = null;
      clock.setTimer(() => void restart(), awayMs);
    },

    async leaveFor(ms: number): Promise<void> {
      const own = run;
      if (!own || !isInFront || isChangingMember) return;
      note('to the background');
      isInFront = false;
      own.timers.freeze();
      own.app.changeAppState('background');
      await clock.sleep(ms);
      // The tokens are renewed before the app hears of its return. Its timers are still frozen,
      // but storage runs on the drill's clock and goes on.
      if (run === own) await takeTokens(own);
      // The app may have been killed meanwhile; the process now running, if there is one, has to
      // be left alone.
      if (run !== own) return;
      note('to the foreground');
      isInFront = true;
      own.timers.thaw();
      own.app.changeAppState('active');
    },
  };
}

export type Phone = ReturnType<typeof createPhone>;
export type Seen = NonNullable<ReturnType<Phone['seen']>>;

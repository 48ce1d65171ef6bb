import assert from 'node:assert/strict';
import { createInternet } from '@/tools/service/internet';
import { appConfig, bundle, readModuleFiles } from './bundle';
import { playEngine } from './native/engine';
import { playExpo } from './native/expo';
import { playFabric } from './native/fabric';
import { fetchModule } from './native/fetch';
import { createFileSystem } from './native/file-system';
import { libraryModules } from './native/libraries';
import { reactNativeModules } from './native/react-native';
import { createRuntime } from './native/runtime';
import { createTimeline } from './native/timeline';
import { playTimers } from './native/timers';
import { createScreen, textsInSight } from './screen';

/** Of the phone's own time. */
const PATIENCE_MS = 30_000;

/**
 * Starts a process of the Android bundle with only the native layer played, beside a service of its own.
 * Time passes only inside the phone's own calls, and each of them fails at the first exception, warning or
 * error line.
 *
 *   const phone = startPhone();
 *   phone.openApp();
 *   await phone.tap('login.register');
 */
export function startPhone({ brand }: { brand?: string } = {}) {
  const { clock, run } = createTimeline();
  const service = createInternet({ ...clock, log() {} });
  const runtime = createRuntime(clock);
  const { keepAwake } = playTimers(runtime);
  const fabric = playFabric(runtime);
  const disk = createFileSystem(runtime.realm, (uri, bytes) => {
    if (uri.includes('/logs/')) runtime.spend('log bytes', '', bytes);
    else runtime.spend('storage writes', uri);
  });
  /** Whether a web view may load an address, for each one that it asked about. */
  const loadAnswers: boolean[] = [];
  /** Set while the app is in the foreground. */
  let letSleep: (() => void) | null = null;
  let rootTag = -9;
  const appState = () => (letSleep ? 'active' : 'background');

  const engine = playEngine(runtime, {
    keepAwake,
    isForeground: () => appState() === 'active',
    isAdmitted: async (ticketId) => service.state.tickets.isAdmitted(ticketId),
  });
  if (brand) engine.control.configure({ b: brand });
  const expo = playExpo(runtime, appConfig, {
    FileSystem: disk.module,
    ExpoFetchModule: fetchModule(runtime, service.answer, engine.control.way),
  });
  const libraries = libraryModules(runtime, loadAnswers);
  runtime.define({ nativeModuleProxy: { ...reactNativeModules(runtime, appState), ...libraries.modules, ...engine.modules } });
  const evaluated = new Set<number>();
  runtime.define({ noteEvaluated: (module: number) => evaluated.add(module) });
  runtime.load(bundle);

  let errorsRead = 0;

  /** The error lines that the app has logged since the last look. */
  function newErrorLines(): string[] {
    const errors = disk.documents('logs/app-').join('').match(/^.* \| \[ERROR\] \| .*$/gm) ?? [];
    const unread = errors.slice(errorsRead);
    errorsRead = errors.length;
    return unread;
  }

  async function runWithoutProblems(limitMs: number, isDone: () => boolean): Promise<boolean> {
    const { problems } = runtime;
    const hasEnded = await run(limitMs, () => problems.length > 0 || isDone());
    problems.push(...newErrorLines());
    if (problems.length > 0) assert.fail([...new Set(problems)].join('\n'));
    return hasEnded;
  }

  async function until(what: string, holds: () => boolean): Promise<void> {
    if (await runWithoutProblems(PATIENCE_MS, holds)) return;
    assert.fail(`Waited in vain until ${what}. In sight: ${textsInSight(fabric).join(' | ')}`);
  }

  const pass = async (ms: number) => void (await runWithoutProblems(ms, () => false));

  function toForeground(): void {
    letSleep ??= keepAwake();
    runtime.emit('appStateDidChange', { app_state: appState() });
  }

  function toBackground(): void {
    letSleep?.();
    letSleep = null;
    runtime.emit('appStateDidChange', { app_state: appState() });
  }

  return {
    ...createScreen(fabric, { until, pass }),
    until,
    pass,
    service,
    engine: engine.control,
    nativeCalls: engine.calls,
    loadAnswers,
    costs: runtime.costs,
    evaluatedFiles: () => readModuleFiles().filter((_, module) => evaluated.has(module)),
    ...expo,
    documents: disk.documents,
    toForeground,

    toBackground,
    moveTo: libraries.moveTo,

    /** Hands the running app a link of its own scheme. */
    openLink: (path: string) => runtime.emit('url', { url: `${String(appConfig.scheme)}://${path}` }),

    /** An error that nothing in the app has caught. What the app says of it in the next second is no fault. */
    async crash(message: string): Promise<void> {
      runtime.later(() => runtime.realm.ErrorUtils.reportError(new runtime.realm.Error(message)));
      await run(1_000, () => false);
      newErrorLines();
      runtime.problems.length = 0;
    },

    /** The system's own button. */
    async pressBack(): Promise<void> {
      runtime.emit('hardwareBackPress', {});
      await pass(0);
    },

    /** Gives the process its screen, or a new one. */
    openApp(): void {
      toForeground();
      rootTag += 10;
      const surface = runtime.copy({ rootTag, initialProps: {}, fabric: true });
      runtime.later(() => runtime.realm.RN$AppRegistry.runApplication('main', surface));
    },

    /** Takes the screen away. The tunnel's service keeps the process. */
    swipeAway(): void {
      toBackground();
      runtime.later(() => runtime.realm.RN$stopSurface(rootTag));
    },
  };
}

export type Phone = ReturnType<typeof startPhone>;

import { createContext, runInContext, type Script } from 'node:vm';
import type { Clock } from '@/utils/common/clock';

/** What Node.js puts into an empty context and the phone's script engine has not. */
const MISSING_ON_A_PHONE = [
  ...['console', 'WebAssembly', 'SharedArrayBuffer', 'Atomics', 'FinalizationRegistry'],
  ...['RelativeTimeFormat', 'PluralRules', 'Segmenter', 'Locale', 'ListFormat', 'DisplayNames'].map((n) => `Intl.${n}`),
  'Array.prototype.toSorted',
];
/** What scripts read from any object to learn what kind it is. */
const PROBED_NAMES = ['then', '__esModule', '$$typeof', 'toJSON'];

export const COST_KINDS = ['screen commits', 'requests', 'log bytes', 'storage writes'] as const;
export type CostKind = (typeof COST_KINDS)[number];

/** Something that takes battery, data or wear of the phone. */
export interface Cost {
  kind: CostKind;
  /** What it was for, such as the address of a request. */
  what: string;
  amount: number;
}

/** The app's own classes: its `instanceof` knows no others. */
type Realm = Pick<typeof globalThis, 'Date' | 'Error' | 'JSON' | 'Promise' | 'Uint8Array'>;

/** What React Native leaves in the global object for its native side to call. */
interface EntryPoints {
  RN$AppRegistry: {
    runApplication(name: string, parameters: object): void;
    startHeadlessTask(id: number, name: string, data: unknown): void;
  };
  RN$stopSurface(rootTag: number): void;
  ErrorUtils: { reportError(error: unknown): void };
  __rctDeviceEventEmitter?: { emit(event: string, payload: unknown): void };
}

const describe = (error: unknown) => String((error as { stack?: unknown } | null)?.stack ?? error);

/** The script engine of one process of the app: an empty context, and the ways into it. */
export function createRuntime(clock: Clock) {
  const context = createContext();
  for (const name of MISSING_ON_A_PHONE) runInContext(`delete ${name}`, context);
  const realm = runInContext('globalThis', context) as Realm & EntryPoints;
  /** Exceptions, warnings and error lines, and calls that a phone would not take. */
  const problems: string[] = [];
  /** Since the process began, oldest first. */
  const costs: Cost[] = [];

  const define = (globals: object) => void Object.assign(realm, globals);
  /** Only plain data crosses between the native side and the script. */
  const copy = <T>(value: T): T => (value === undefined ? value : (realm.JSON.parse(JSON.stringify(value)) as T));

  function call(work: () => void): void {
    try {
      work();
    } catch (error) {
      problems.push(`uncaught: ${describe(error)}`);
    }
  }

  const later = (work: () => void, delayMs = 0) => clock.setTimer(() => call(work), delayMs);

  /** Runs a native operation, whose outcome reaches the script in a turn of its own. */
  function answer(operation: () => unknown): Promise<unknown> {
    return new realm.Promise((resolve, reject) => {
      new Promise((begin) => begin(operation())).then(
        (value) => later(() => resolve(copy(value ?? null))),
        (error: Error) => later(() => reject(Object.assign(new realm.Error(error.message), copy({ ...error })))),
      );
    });
  }

  /** A native module with these members; `idle` names its methods whose effect no test sees. */
  function nativeModule<Members extends object>(name: string, members: Members, idle: readonly string[] = []) {
    return new Proxy(members, {
      get(target, key) {
        if (key in target || typeof key === 'symbol' || PROBED_NAMES.includes(key)) return Reflect.get(target, key);
        if (idle.includes(key)) return () => undefined;
        return () => void problems.push(`${name}.${key} was called: play it in tests/android/native`);
      },
    });
  }

  define({
    Date: new Proxy(realm.Date, {
      construct: (date, given, kind) => Reflect.construct(date, given.length > 0 ? given : [clock.now()], kind),
      get: (date, key) => (key === 'now' ? clock.now : Reflect.get(date, key)),
    }),
    TextEncoder: class {
      encode = (text = '') => new realm.Uint8Array(Buffer.from(text));
    },
    atob,
    btoa,
    HermesInternal: { hasPromise: () => true, getRuntimeProperties: () => ({}), enablePromiseRejectionTracker() {} },
    RN$Bridgeless: true,
    RN$registerCallableModule() {},
    RN$handleException(error: unknown) {
      problems.push(`exception: ${describe(error)}`);
      return true;
    },
    nativeLoggingHook(line: string) {
      // React Native names the app that it starts. Nothing else is for the system log.
      if (!line.startsWith('Running "')) problems.push(`printed: ${line}`);
    },
  });

  return {
    realm,
    clock,
    problems,
    costs,
    spend: (kind: CostKind, what = '', amount = 1) => void costs.push({ kind, what, amount }),
    define,
    copy,
    call,
    later,
    answer,
    nativeModule,
    load: (bundle: Script) => call(() => bundle.runInContext(context)),
    /** Says an event of a React Native module. As on a phone, it is lost while the script has not loaded its emitter. */
    emit: (event: string, payload: unknown) => later(() => realm.__rctDeviceEventEmitter?.emit(event, copy(payload))),
  };
}

export type Runtime = ReturnType<typeof createRuntime>;

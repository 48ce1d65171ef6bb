import { currentAppState, onAppStateChange } from './app-state';

type Handle = ReturnType<typeof setTimeout>;

interface AppTimer {
  delayMs: number;
  origin: Error;
  run(): void;
}

/** While the phone's rules hold: the timer functions that were put in place, and the test's own below them. */
let phone: { appSetTimeout: unknown; setTimeout: typeof setTimeout; thaw(): void } | null = null;
const keepers = new Set<object>();

const inForce = () => (phone?.appSetTimeout === globalThis.setTimeout ? phone : null);
const isFrozen = () => currentAppState() !== 'active' && keepers.size === 0;

onAppStateChange(() => inForce()?.thaw());

/** A timer of the world around the app, such as the native part or the service: it never freezes. */
export function setOutsideTimeout(work: () => void, delayMs: number): Handle {
  return (inForce()?.setTimeout ?? setTimeout)(work, delayMs);
}

/** Lets the app's timers run in the background, as a running headless task does. Returns what ends that. */
export function keepAwake(): () => void {
  const keeper = {};
  keepers.add(keeper);
  inForce()?.thaw();
  return () => void keepers.delete(keeper);
}

function describe({ delayMs, origin }: AppTimer): string {
  const callers = origin.stack?.match(/(?<=\/)(?:app|components|hooks|libs|utils)\/[\w/.()-]+?\.tsx?:\d+/g) ?? [];
  return [`${delayMs} ms`, ...callers.slice(0, 3)].join(' < ');
}

/**
 * Gives the test fake timers that follow Android's rule: outside the foreground the app's timers
 * stand still unless a headless task runs, and those that fell due meanwhile fire at the next
 * waking. It holds until jest's timers are switched again.
 */
export function startPhoneTimers(options?: Parameters<typeof jest.useFakeTimers>[0]) {
  jest.useFakeTimers(options);
  const { setTimeout, setInterval, clearTimeout, clearInterval } = globalThis;
  const armed = new Map<Handle, AppTimer>();
  const overdue = new Set<Handle>();

  function fallDue(handle: Handle): void {
    if (isFrozen()) return void overdue.add(handle);
    overdue.delete(handle);
    armed.get(handle)?.run();
  }

  function thaw(): void {
    for (const handle of overdue) setTimeout(() => overdue.has(handle) && fallDue(handle), 0);
  }

  function forget(handle: Handle): void {
    armed.delete(handle);
    overdue.delete(handle);
  }

  const arming = (arm: typeof setTimeout | typeof setInterval) => {
    const armForApp = (work: (...args: unknown[]) => void, delayMs = 0, ...args: unknown[]) => {
      const handle: Handle = arm(() => fallDue(handle), delayMs);
      const run = () => {
        if (arm === setTimeout) forget(handle);
        work(...args);
      };
      armed.set(handle, { delayMs, origin: new Error(), run });
      return handle;
    };
    // jest and the testing library know their fake functions by these properties.
    return Object.assign(armForApp, arm);
  };

  const clearing = (clear: typeof clearTimeout) => {
    const clearForApp = (handle: Handle) => {
      forget(handle);
      clear(handle);
    };
    return Object.assign(clearForApp, clear);
  };

  Object.assign(globalThis, {
    setTimeout: arming(setTimeout),
    setInterval: arming(setInterval),
    clearTimeout: clearing(clearTimeout),
    clearInterval: clearing(clearInterval),
  });
  keepers.clear();
  phone = { appSetTimeout: globalThis.setTimeout, setTimeout, thaw };

  return {
    isFrozen,
    /** The app's timers that have neither fired nor been cleared, each with its delay and who armed it. */
    left: (): string[] => [...armed.values()].map(describe),
  };
}

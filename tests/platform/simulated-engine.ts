import { randomUUID } from 'node:crypto';
import { createSimulatedEngine } from '@/platform/simulated';
import { currentAppState } from './app-state';
import { emitNative, native } from './native-modules';

function texts() {
  const kept = new Map<string, string>();
  return {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
}

/** What outlives the app's process; pass it again to start the app anew beside the same engine. */
export const newPhone = () => ({ session: texts(), device: texts() });

let endProcess = (): void => undefined;

/**
 * Puts a simulated engine in the place of the native part and returns its control; the app's
 * process before it ends. It runs on the timers of the test, so use jest's fake ones.
 */
export function startSimulatedEngine(phone = newPhone()) {
  endProcess();
  let isAlive = true;
  const ownLog: string[] = [];
  const headless: { name: string; data: unknown }[] = [];
  const engine = createSimulatedEngine({
    clock: {
      now: () => Date.now(),
      setTimer: (work, delayMs) => setTimeout(() => isAlive && work(), delayMs),
      clearTimer: clearTimeout,
    },
    random: () => 0.5,
    randomUuid: () => randomUUID(),
    ...phone,
    isForeground: () => currentAppState() === 'active',
    startHeadlessTask: (name, data) => void headless.push({ name, data }),
    writeOwnLog: (line) => void ownLog.push(line),
  });
  const { box, timerWindow, deviceManager, tunnelTcp } = engine;
  Object.assign(native, { box, timerWindow, deviceManager, tunnelTcp });
  for (const event of ['VPNLifecycle', 'status', 'console.log'] as const) {
    engine.events.addListener(event, (payload) => isAlive && emitNative(event, payload));
  }
  endProcess = () => void (isAlive = false);
  return { ...engine.control, ownLog, headless };
}

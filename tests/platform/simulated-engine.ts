import { randomUUID } from 'node:crypto';
import { createSimulatedEngine, type EngineControl } from '@/platform/simulated';
import { runHeadlessTask } from '@/platform/simulated/headless-tasks';
import { currentAppState } from './app-state';
import { emitNative, native } from './native-modules';
import { noteTunnel } from './network-state';
import { keepAwake, setOutsideTimeout } from './timers';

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
let way: EngineControl['way'] = () => null;

/** The tunnel that the app's requests go through now, of the engine that was started last. */
export const currentWay = () => way();

/** As on Android, the app's timers run until the task settles or the native part ends it. */
function startHeadlessTask(name: string, data: unknown): () => void {
  const running = runHeadlessTask(name, data);
  if (!running) return () => undefined;
  const end = keepAwake();
  void running.finally(end);
  return end;
}

/**
 * Puts a simulated engine in the place of the native part and returns its control; the app's
 * process before it ends. It runs on the timers of the test, so use jest's fake ones.
 * Given the service's tickets, its nodes turn away whom the service turns away.
 */
export function startSimulatedEngine(phone = newPhone(), tickets?: { isAdmitted(ticketId: string): boolean }) {
  endProcess();
  let isAlive = true;
  const ownLog: string[] = [];
  const tasks = new Set<() => void>();
  let tellNetwork = (): void => undefined;
  const session = {
    ...phone.session,
    /** The engine writes down each change of its state. */
    setItem(key: string, value: string): void {
      phone.session.setItem(key, value);
      tellNetwork();
    },
  };
  const engine = createSimulatedEngine({
    clock: {
      now: () => Date.now(),
      setTimer: (work, delayMs) => setOutsideTimeout(() => isAlive && work(), delayMs),
      clearTimer: clearTimeout,
    },
    random: () => 0.5,
    randomUuid: () => randomUUID(),
    session,
    device: phone.device,
    isForeground: () => currentAppState() === 'active',
    startHeadlessTask: (name, data) => {
      const end = startHeadlessTask(name, data);
      tasks.add(end);
      return end;
    },
    isAdmitted: async (ticketId) => tickets?.isAdmitted(ticketId) ?? null,
    writeOwnLog: (line) => void ownLog.push(line),
  });
  way = engine.control.way;
  tellNetwork = () => noteTunnel(engine.control.state().running !== null);
  tellNetwork();
  const { box, timerWindow, deviceManager, tunnelTcp } = engine;
  Object.assign(native, { box, timerWindow, deviceManager, tunnelTcp });
  for (const event of ['VPNLifecycle', 'status', 'console.log'] as const) {
    engine.events.addListener(event, (payload) => isAlive && emitNative(event, payload));
  }
  endProcess = () => {
    isAlive = false;
    tasks.forEach((end) => end());
  };
  return { ...engine.control, ownLog };
}

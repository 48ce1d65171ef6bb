import { files } from './files.web';
import type { BoxModule, DeviceManagerModule, NativeEvents, OpenTunnelTcp, TimerWindowModule } from './native-types';
import { createSimulatedEngine, type EngineControl } from './simulated';
import { askAdmission } from './simulated/ask-admission.web';
import { runHeadlessTask } from './simulated/headless-tasks';
import { chooseNetwork } from './simulated/network';
import { SIMULATED_ENGINE_NOTICE } from './simulated/notice';

export type * from './native-types';

const OWN_LOG = 'stderr.log';

let written: Promise<unknown> = Promise.resolve();

/** As the engine on a phone does, with the local date and time before the line. */
function writeOwnLog(line: string): void {
  const now = new Date();
  const time = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  written = written.then(async () => {
    const file = await files.open('cache', OWN_LOG);
    file.offset = file.size ?? 0;
    await file.write(new TextEncoder().encode(`${time} ${line}\n`));
  });
  written = written.catch((error: unknown) => console.warn('The engine log was not written:', error));
}

const engine = createSimulatedEngine({
  clock: {
    now: () => Date.now(),
    setTimer: (work, delayMs) => setTimeout(work, delayMs),
    clearTimer: (timer) => clearTimeout(timer),
  },
  random: () => Math.random(),
  randomUuid: () => crypto.randomUUID(),
  session: sessionStorage,
  device: localStorage,
  isForeground: () => document.visibilityState === 'visible',
  startHeadlessTask: (name, data) => {
    void runHeadlessTask(name, data);
    // A page's timers run with or without a task.
    return () => undefined;
  },
  isAdmitted: askAdmission,
  writeOwnLog,
});

console.info(SIMULATED_ENGINE_NOTICE);

/** Browser tests steer the engine and the network from here: `globalThis.veltraneEngine`. */
export type BrowserEngineControl = EngineControl & { network: typeof chooseNetwork };
export const veltraneEngine: BrowserEngineControl = { ...engine.control, network: chooseNetwork };
Object.assign(globalThis, { veltraneEngine });

export const boxModule = (): BoxModule | null => engine.box;
export const timerWindowModule = (): TimerWindowModule | null => engine.timerWindow;
export const deviceManagerModule = (): DeviceManagerModule | null => engine.deviceManager;
export const tunnelTcp = (): OpenTunnelTcp | null => engine.tunnelTcp();
export const boxEvents = (): NativeEvents | null => engine.events;

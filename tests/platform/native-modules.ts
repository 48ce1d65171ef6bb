import type {
  BoxModule,
  DeviceManagerModule,
  NativeEventName,
  NativeEvents,
  OpenTunnelTcp,
  TimerWindowModule,
} from '@/platform/native-types';

export type * from '@/platform/native-types';

/** The native part of a test: set a module to have it found, and null to have it missing. */
export const native: {
  box: BoxModule | null;
  timerWindow: TimerWindowModule | null;
  deviceManager: DeviceManagerModule | null;
  tunnelTcp(): OpenTunnelTcp | null;
} = { box: null, timerWindow: null, deviceManager: null, tunnelTcp: () => null };

const listeners = new Map<NativeEventName, Set<(payload: unknown) => void>>();

export function emitNative(event: NativeEventName, payload: unknown): void {
  listeners.get(event)?.forEach((listener) => listener(payload));
}

/** An engine session listens for as long as its process lives, which in a test is longer than the session. */
export const forgetEngineSessions = (): void => void listeners.delete('console.log');

export const boxModule = (): BoxModule | null => native.box;
export const timerWindowModule = (): TimerWindowModule | null => native.timerWindow;
export const deviceManagerModule = (): DeviceManagerModule | null => native.deviceManager;
export const tunnelTcp = (): OpenTunnelTcp | null => native.tunnelTcp();

export function boxEvents(): NativeEvents | null {
  if (!native.box) return null;
  return {
    addListener: (event, listener) => {
      const heard = listeners.get(event) ?? new Set();
      listeners.set(event, heard.add(listener));
      return { remove: () => void heard.delete(listener) };
    },
  };
}

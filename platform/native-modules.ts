import { NativeEventEmitter, NativeModules } from 'react-native';
import type { BoxModule, DeviceManagerModule, NativeEvents, OpenTunnelTcp, TimerWindowModule } from './native-types';
import { openTcp } from './tcp';

export type * from './native-types';

function lookUp(name: string): unknown {
  return (NativeModules as Record<string, unknown>)[name] ?? null;
}

/** The tunnel engine module, looked up afresh; null in a build without it. */
export function boxModule(): BoxModule | null {
  return lookUp('box') as BoxModule | null;
}

export function timerWindowModule(): TimerWindowModule | null {
  return lookUp('TavmoTimerWindow') as TimerWindowModule | null;
}

export function deviceManagerModule(): DeviceManagerModule | null {
  return lookUp('deviceManager') as DeviceManagerModule | null;
}

/** The phone's own connections go through the tunnel while it is up. Null where there are no raw ones. */
export function tunnelTcp(): OpenTunnelTcp | null {
  return openTcp;
}

/** The engine module's event stream; null in a build without the module. */
export function boxEvents(): NativeEvents | null {
  const native = NativeModules['box'];
  return native ? new NativeEventEmitter(native) : null;
}

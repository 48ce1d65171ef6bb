/*
 * Puts the simulated engine where the app expects its native modules. `playEngine` builds the
 * engine on the runtime's clock, forwards its events to the app and wraps three of its modules, so
 * that calls are recorded and results come through `answer`. The caller gets the modules, the list
 * of calls and the engine's controls.
 */
import { randomUUID } from 'node:crypto';
import type { NativeEventName } from '@/platform/native-types';
import { createSimulatedEngine } from '@/platform/simulated';
import type { EngineHost, KeptTexts } from '@/platform/simulated/host';
import type { Runtime } from './runtime';

const EVENTS: readonly NativeEventName[] = ['VPNLifecycle', 'status', 'console.log'];
const SYNCHRONOUS = ['getPlatform'];

function keptTexts(): KeptTexts {
  const texts = new Map<string, string>();
  return { getItem: (key) => texts.get(key) ?? null, setItem: (key, text) => void texts.set(key, text) };
}

interface Surroundings extends Pick<EngineHost, 'isForeground' | 'isAdmitted'> {
  keepAwake(): () => void;
}

/** The app's own native part: the simulated engine, behind React Native's bridge. */
export function playEngine(runtime: Runtime, { keepAwake, ...around }: Surroundings) {
  const { clock, realm, later, answer, copy, emit } = runtime;
  /** The operations that the app has called, oldest first. */
  const calls: string[] = [];
  let lastTask = 0;

  const engine = createSimulatedEngine({
    clock,
    random: Math.random,
    randomUuid: randomUUID,
    session: keptTexts(),
    device: keptTexts(),
    ...around,
    startHeadlessTask(name, data) {
      // Only the start is put off; `keepAwake` is called at once, and the engine gets the function
      // that it returns.
      later(() => realm.RN$AppRegistry.startHeadlessTask(++lastTask, name, copy(data)));
      return keepAwake();
    },
    writeOwnLog() {},
  });
  for (const event of EVENTS) engine.events.addListener(event, (payload) => emit(event, payload));

  /** A module of the old style: its constants are properties, and are read once. */
  function bridge(module: object): object {
    const known: Record<string | symbol, unknown> = { addListener() {}, removeListeners() {} };
    function bridged(name: string): unknown {
      const member: unknown = Reflect.get(module, name);
      if (typeof member !== 'function') return copy(member);
      // Handed out as it is: the app gets the value at once, and the call is not recorded in
      // `calls`.
      if (SYNCHRONOUS.includes(name)) return member;
      return (...given: unknown[]) => {
        calls.push(name);
        // Through JSON no object is shared with the app, and an `undefined` argument arrives as
        // null. The member is called without its module as `this`.
        return answer(() => member(...(JSON.parse(JSON.stringify(given)) as unknown[])));
      };
    }
    // Looked up at first use and kept, so later reads give the same function.
    return new Proxy(known, { get: (_known, name) => (known[name] ??= bridged(String(name))) });
  }

  const modules = {
    box: bridge(engine.box),
    TavmoTimerWindow: bridge(engine.timerWindow),
    deviceManager: bridge(engine.deviceManager),
  };
  return { modules, calls, control: engine.control };
}

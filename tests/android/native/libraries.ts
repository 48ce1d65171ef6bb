/*
 * Plays the native side of the storage, network, socket and web view libraries in memory. Storage
 * replies, socket events and network changes reach the script through timers on the phone's clock,
 * not inside the call that caused them. `nativeModule` wraps each module, so calling a method that
 * is neither played here nor listed in LISTENING notes a problem. The caller also gets `moveTo`,
 * which changes the network that `RNCNetInfo` reports.
 */
import { LISTENING, WINDOW } from './react-native';
import type { Runtime } from './runtime';

const CONNECT_MS = 20;
const networkOf = (type: string) => ({ type, isConnected: true, isInternetReachable: true, isWifiEnabled: true, details: {} });

type Done = (error: null, result?: unknown) => void;

function asyncStorage({ later, copy, spend }: Runtime) {
  const texts = new Map<string, string>();
  const reply = (done: Done, result?: unknown) => void later(() => done(null, copy(result)));
  return {
    getAllKeys: (done: Done) => reply(done, [...texts.keys()]),
    // The pairs are put together at the call, so a write made before the reply arrives does not
    // show in it. A key without a text comes back with null.
    multiGet: (keys: string[], done: Done) => reply(done, keys.map((key) => [key, texts.get(key) ?? null])),
    multiSet(pairs: [string, string][], done: Done) {
      for (const [key, text] of pairs) {
        spend('storage writes', key);
        texts.set(key, text);
      }
      reply(done);
    },
    multiRemove(keys: string[], done: Done) {
      for (const key of keys) {
        spend('storage writes', key);
        texts.delete(key);
      }
      reply(done);
    },
  };
}

/** Every connection succeeds. */
function tcpSockets({ later, emit, problems }: Runtime) {
  // An id joins when its connect timer fires, 20 ms after the call, and stays after the end.
  // Ending a connection at 10 ms is thus noted as a problem, ending it at 30 ms is not.
  const begun = new Set<number>();
  return {
    connect(id: number, remoteAddress: string, remotePort: number, options: { connectTimeout?: number }) {
      if (!options.connectTimeout) problems.push('a connection without a time-out may keep all others waiting for minutes');
      const connection = { localAddress: '10.0.0.2', localPort: 40_000, remoteAddress, remotePort };
      later(() => {
        begun.add(id);
        emit('connect', { id, connection });
      }, CONNECT_MS);
    },
    destroy(id: number) {
      if (!begun.has(id)) problems.push('the socket library crashes when it ends a connection that it has not begun');
      emit('close', { id });
    },
  };
}

/** The native modules of the libraries that are not Expo's. */
export function libraryModules(runtime: Runtime, loadAnswers: boolean[]) {
  const { nativeModule, answer, copy, emit } = runtime;
  let network = networkOf('wifi');
  const modules = {
    RNCAsyncStorage: asyncStorage(runtime),
    RNCNetInfo: { getCurrentState: () => answer(() => network) },
    RNCSafeAreaContext: { getConstants: () => copy({ initialWindowMetrics: WINDOW }) },
    RNCWebViewModule: { shouldStartLoadWithLockIdentifier: (mayLoad: boolean) => void loadAnswers.push(mayLoad) },
    RNSModule: {},
    RNSVGRenderableModule: {},
    RNSVGSvgViewModule: {},
    TcpSockets: tcpSockets(runtime),
  };
  return {
    modules: Object.fromEntries(
      Object.entries(modules).map(([name, one]) => [name, nativeModule(name, one, LISTENING)]),
    ),
    moveTo(type: 'wifi' | 'cellular'): void {
      // Set before the event goes out, so a listener that asks for the current state already gets
      // the new network.
      network = networkOf(type);
      emit('netInfo.networkStatusDidChange', network);
    },
  };
}

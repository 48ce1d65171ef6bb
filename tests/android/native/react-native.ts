/*
 * Plays React Native's own native modules, keyed by the names under which the script looks them
 * up. Most hold constants or fixed answers, copied so that the script gets objects of its own
 * realm. Only the animation module keeps state: a map of running animations, which end by the
 * phone's clock or by a stop. Callbacks mostly come in a later turn, while view measurements are
 * told at once, inside the call.
 */
import type { Timer } from '@/utils/common/clock';
import type { Runtime } from './runtime';
import { FRAME_MS } from './timers';

/** About as long as a spring swings. */
const FRAMES_OF_A_SPRING = 18;
/**
 * Must agree with WINDOW, which gives the same screen in layout units: 1080 / 2.75 is about 393
 * and 2340 / 2.75 about 851. The scale itself is 440 / 160.
 */
const PIXELS = { width: 1080, height: 2340, scale: 2.75, fontScale: 1, densityDpi: 440 };

export const WINDOW = {
  frame: { x: 0, y: 0, width: 393, height: 851 },
  insets: { top: 24, left: 0, right: 0, bottom: 24 },
};
/**
 * The runtime's `emit` sends events without asking who listens, so these methods have nothing to
 * keep count of.
 */
export const LISTENING = ['addListener', 'removeListeners'];

const STATUS_BAR = ['setStyle', 'setHidden', 'setColor', 'setTranslucent'];
const ANIMATED_GRAPH = `
  startOperationBatch finishOperationBatch createAnimatedNode updateAnimatedNodeConfig dropAnimatedNode getValue
  connectAnimatedNodes disconnectAnimatedNodes connectAnimatedNodeToView disconnectAnimatedNodeFromView
  connectAnimatedNodeToShadowNodeFamily setAnimatedNodeValue restoreDefaultValues addAnimatedEventToView
  removeAnimatedEventFromView startListeningToAnimatedNodeValue stopListeningToAnimatedNodeValue
`.trim().split(/\s+/);

type Measured = (...frame: number[]) => void;

/** Animations that the native side drives: they take their time and end, unless they repeat for ever. */
function animatedModule({ nativeModule, later, copy, clock }: Runtime) {
  type End = (result: { finished: boolean }) => void;
  const running = new Map<number, { timer: Timer | null; end: End }>();

  // Ends an animation at most once. The entry is removed first, so a stop after the timer has
  // fired, or a second stop, finds nothing and returns. Clearing the timer matters for an early
  // stop; one that has already fired is no longer planned.
  function finish(id: number, finished: boolean): void {
    const animation = running.get(id);
    if (!animation) return;
    running.delete(id);
    if (animation.timer !== null) clock.clearTimer(animation.timer);
    later(() => animation.end(copy({ finished })));
  }

  const members = {
    startAnimatingNode(id: number, _node: number, config: { iterations?: number; frames?: number[] }, end: End) {
      // 30 frames last 30 * 16 = 480 ms. A config without frames, as for a spring, gets 18 * 16 =
      // 288 ms.
      const durationMs = (config.frames?.length ?? FRAMES_OF_A_SPRING) * FRAME_MS;
      // An animation with -1 iterations gets no timer, so `stopAnimation` alone can end it, with
      // `finished` false.
      running.set(id, { end, timer: config.iterations === -1 ? null : later(() => finish(id, true), durationMs) });
    },
    stopAnimation: (id: number) => finish(id, false),
  };
  return nativeModule('NativeAnimatedModule', members, [...ANIMATED_GRAPH, ...LISTENING]);
}

/** The native modules of React Native itself. */
export function reactNativeModules(runtime: Runtime, appState: () => string) {
  const { nativeModule, answer, call, later, copy, clock } = runtime;
  const modules: Record<string, object> = {
    NativeAnimatedModule: animatedModule(runtime),
    // Every switch keeps the value that the script has for it.
    NativeReactNativeFeatureFlagsCxx: new Proxy({}, { get: () => () => undefined }),
  };
  const add = (name: string, members: object = {}, idle?: readonly string[]) =>
    void (modules[name] = nativeModule(name, members, idle));
  const constants = (values: object) => ({ getConstants: () => copy(values) });
  // Fixes the value when it is called and hands a copy to the listener in a later turn.
  const tells = (value: unknown) => (listener: (value: unknown) => void) => void later(() => listener(copy(value)));

  const reactNativeVersion = { major: 0, minor: 86, patch: 3 };
  add('PlatformConstants', constants({ reactNativeVersion, Version: 35, Release: '15', uiMode: 'normal' }));
  add('DeviceInfo', constants({ Dimensions: { windowPhysicalPixels: PIXELS, screenPhysicalPixels: PIXELS } }));
  add('SourceCode', constants({ scriptURL: 'assets://index.android.bundle' }));
  add('I18nManager', constants({ isRTL: false, doLeftAndRightSwapInRTL: true }));
  add('BlobModule', constants({ BLOB_URI_SCHEME: null }), ['createFromParts']);
  add('StatusBarManager', constants({ HEIGHT: WINDOW.insets.top }), STATUS_BAR);
  add('Appearance', { getColorScheme: () => 'light' }, LISTENING);
  add('AccessibilityInfo', { isReduceMotionEnabled: tells(false), isTouchExplorationEnabled: tells(false) });
  add('IntentAndroid', { getInitialURL: () => answer(() => null), sendIntent: () => answer(() => null) });
  add('SoundManager', {}, ['playTouchSound']);
  add('AppState', {
    getConstants: () => copy({ initialAppState: appState() }),
    // `tells` is called anew for each listener, so the state is the one at the time of asking.
    // Passing `tells(...)` directly, as AccessibilityInfo does, would freeze the state at
    // start-up.
    getCurrentAppState: (listener: (value: unknown) => void) => tells({ app_state: appState() })(listener),
  }, LISTENING);
  // Uses real microtasks, so the phone's clock does not move for them. `call` turns an exception
  // into a noted problem instead of letting it escape into Node.js.
  add('NativeMicrotasksCxx', { queueMicrotask: (work: () => void) => queueMicrotask(() => call(work)) });
  add('NativeIdleCallbacksCxx', {
    // The timer that `later` returns is the handle that the script passes back to
    // `cancelIdleCallback`.
    requestIdleCallback: (work: () => void) => later(work, FRAME_MS),
    cancelIdleCallback: clock.clearTimer,
  });
  const { x, y, width, height } = WINDOW.frame;
  add('NativeDOMCxx', {
    linkRootNode: () => ({}),
    getParentNode: () => null,
    isConnected: () => true,
    // Whatever the view, the answer is the whole window: 0, 0, 393, 851. The last two numbers
    // repeat its position, this time relative to the page.
    measure: (_view: unknown, tell: Measured) => tell(x, y, width, height, x, y),
    measureInWindow: (_view: unknown, tell: Measured) => tell(x, y, width, height),
    measureLayout: (_view: unknown, _within: unknown, _fail: unknown, tell: Measured) => tell(x, y, width, height),
    setNativeProps() {},
  });
  // These must be there, but the app has no business with them.
  for (const name of ['DeviceEventManager', 'ExceptionsManager', 'HeadlessJsTaskSupport', 'ImageLoader']) add(name);
  // Without members or idle names, a call such as `Networking.sendRequest` is noted as a problem
  // and fails the phone's next step.
  for (const name of ['Networking', 'WebSocketModule', 'FileReaderModule', 'DialogManagerAndroid']) add(name);
  return modules;
}

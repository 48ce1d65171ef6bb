/*
 * Plays the native side of React Native's renderer. React creates and clones views, gathers them
 * in a set and completes the root with it; that set becomes the tree that `roots` returns, and
 * views new to the screen get their first layout events. Events go back through the handler that
 * React registers.
 */
import { WINDOW } from './react-native';
import type { Runtime } from './runtime';

export interface View {
  tag: number;
  /** The native kind, such as "RCTView". */
  name: string;
  props: Record<string, unknown>;
  children: View[];
  /** React's own mark, by which an event finds its way back. */
  handle: unknown;
}

type Props = View['props'];
type EventHandler = (handle: unknown, type: string, event: object) => void;

const IDLE = ['dispatchCommand', 'findShadowNodeByTag_DEPRECATED', 'setIsJSResponder', 'sendAccessibilityEvent', 'configureNextLayoutAnimation'];

/**
 * Tag and handle stay, so a clone is the same view to React; the new props are laid over the old,
 * and the original keeps its own.
 */
const clone = (view: View, children: View[], props?: Props): View => ({
  ...view,
  children,
  props: { ...view.props, ...props },
});

/** The renderer's native side. It keeps the tree of views and lays nothing out: each view fills the window. */
export function playFabric({ define, nativeModule, later, copy, spend }: Runtime) {
  const mounted = new Set<number>();
  let roots: View[] = [];
  let handler: EventHandler | undefined;

  function dispatch(view: View, type: string, event: object): void {
    // The handler is looked up when the event runs, not when it is sent; without one the event is
    // dropped.
    later(() => handler?.(view.handle, type, copy({ target: view.tag, ...event })));
  }

  // Children come first, so their layout events precede their parent's. Tags outlive cloning, so a
  // later commit sends a view nothing more, even if it has gained an `onLayout` since.
  function mount(view: View): void {
    view.children.forEach(mount);
    if (mounted.has(view.tag)) return;
    mounted.add(view.tag);
    if (view.name === 'RNCSafeAreaProvider') dispatch(view, 'topInsetsChange', WINDOW);
    if (view.props['onLayout']) dispatch(view, 'topLayout', { layout: WINDOW.frame });
  }

  const manager = {
    createNode: (tag: number, name: string, _root: number, props: Props | null, handle: unknown): View => ({
      tag,
      name,
      props: props ?? {},
      children: [],
      handle,
    }),
    // A copy of the list, since `appendChild` changes a list in place and the old view may still
    // be on screen.
    cloneNodeWithNewProps: (view: View, props: Props) => clone(view, [...view.children], props),
    cloneNodeWithNewChildren: (view: View) => clone(view, []),
    cloneNodeWithNewChildrenAndProps: (view: View, props: Props) => clone(view, [], props),
    appendChild: (parent: View, child: View) => parent.children.push(child),
    createChildSet: (): View[] => [],
    appendChildToSet: (set: View[], child: View) => set.push(child),
    // The root's number is ignored: the set last completed is the whole screen.
    completeRoot(_root: number, set: View[]) {
      spend('screen commits');
      roots = set;
      roots.forEach(mount);
    },
    registerEventHandler: (given: EventHandler) => void (handler = given),
    unstable_DefaultEventPriority: 0,
    unstable_DiscreteEventPriority: 1,
    unstable_ContinuousEventPriority: 2,
    unstable_IdleEventPriority: 3,
    unstable_getCurrentEventPriority: () => 0,
  };

  define({
    nativeFabricUIManager: nativeModule('Fabric', manager, IDLE),
    __nativeComponentRegistry__hasComponent: () => true,
    // The views of the old renderer: none is installed.
    RN$LegacyInterop_UIManager_getConstants: () => copy({}),
    RN$LegacyInterop_UIManager_getConstantsForViewManager: () => null,
  });
  return { roots: () => roots, dispatch };
}

export type Fabric = ReturnType<typeof playFabric>;

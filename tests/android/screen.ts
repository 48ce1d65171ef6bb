import type { Fabric, View } from './native/fabric';

const TOUCH_MS = 50;

interface Shown {
  view: View;
  /** It, or a view around it, is disabled. */
  isDisabled: boolean;
}

interface Waiting {
  until(what: string, holds: () => boolean): Promise<void>;
  pass(ms: number): Promise<void>;
}

/** The views in sight, those in front last. Of a stack of screens only the top one shows. */
function inSight(views: readonly View[], isInDisabled = false): Shown[] {
  return views.flatMap((view) => {
    if (view.props['display'] === 'none') return [];
    const state = view.props['accessibilityState'] as { disabled?: boolean } | undefined;
    const isDisabled = isInDisabled || state?.disabled === true;
    const children = view.name === 'RNSScreenStack' ? view.children.slice(-1) : view.children;
    return [{ view, isDisabled }, ...inSight(children, isDisabled)];
  });
}

function textOf({ children }: View): string {
  return children.map(({ name, props }) => (name === 'RCTRawText' ? props['text'] : '')).join('');
}

/** What a member sees and does. A view goes by its test id or accessibility label, else by its whole text. */
export function createScreen(fabric: Fabric, { until, pass }: Waiting) {
  let events = 0;

  function find(name: string): Shown | undefined {
    const frontFirst = inSight(fabric.roots()).reverse();
    const named = frontFirst.find(({ view }) => [view.props['testID'], view.props['accessibilityLabel']].includes(name));
    return named ?? frontFirst.find(({ view }) => textOf(view) === name);
  }

  async function usable(name: string): Promise<View> {
    await until(`"${name}" can be used`, () => find(name)?.isDisabled === false);
    return (find(name) as Shown).view;
  }

  return {
    see: (name: string) => until(`"${name}" is shown`, () => find(name) !== undefined),

    async tap(name: string): Promise<void> {
      const view = await usable(name);
      // Each view lies in a place of its own: what is tapped next is no double tap.
      const touch = { target: view.tag, identifier: 0, pageX: 1, pageY: 100 * view.tag, timestamp: ++events };
      fabric.dispatch(view, 'topTouchStart', { ...touch, touches: [touch], changedTouches: [touch] });
      await pass(TOUCH_MS);
      fabric.dispatch(view, 'topTouchEnd', { ...touch, touches: [], changedTouches: [touch] });
      await pass(TOUCH_MS);
    },

    /** An event of a native view's own, such as a web view's question. */
    async hearFrom(name: string, type: string, event: object): Promise<void> {
      fabric.dispatch(await usable(name), type, event);
      await pass(TOUCH_MS);
    },

    async type(name: string, text: string): Promise<void> {
      fabric.dispatch(await usable(name), 'topChange', { text, eventCount: ++events });
      await pass(TOUCH_MS);
    },
  };
}

export const textsInSight = (fabric: Fabric) => inSight(fabric.roots()).map(({ view }) => textOf(view)).filter(Boolean);

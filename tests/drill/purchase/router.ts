/*
 * Plays the navigation of a signed-in app without React. A call changes `stack` at once, and a
 * microtask later draw brings `mounted` and `front` into line with it by stopping, starting and
 * focusing the flows. So right after a call `screens` and `canGoBack` show the new stack while
 * `front` still gives the old screen. After close the stack is empty and a further navigation
 * throws.
 */
import type { CashierFlow } from '@/utils/commerce/cashier';
import type { CheckoutFlow } from '@/utils/commerce/checkout';
import type { OrdersFlow } from '@/utils/commerce/orders';
import type { Destination, ScreenRouter } from '@/utils/screen';
import type { App } from './process';

export const DASHBOARD = '/(app)/dashboard';
export const CHECKOUT = '/(app)/kelo-checkout';
export const CASHIER = '/(app)/kelo-cashier';
export const ORDERS = '/(app)/kelo-orders';

export type Screen =
  | { path: typeof DASHBOARD; flow: null }
  | { path: typeof CHECKOUT; flow: CheckoutFlow }
  | { path: typeof CASHIER; flow: CashierFlow }
  | { path: typeof ORDERS; flow: OrdersFlow };

const pathOf = (to: Destination) => (typeof to === 'string' ? to : to.pathname);

/** The stack of a signed-in member's screens. As under React, they mount and take the focus a moment after the call. */
export function playRouter(app: App, note: (text: string) => void) {
  let stack: Screen[] = [{ path: DASHBOARD, flow: null }];
  // Keyed by the screen object, not its path: a checkout replaced by another checkout is
  // unmounted, and the new one is started.
  const mounted = new Map<Screen, (() => void) | undefined>();
  let front: { screen: Screen | undefined; blur?: () => void } = { screen: stack[0] };

  function screenAt(to: Destination): Screen {
    const path = pathOf(to);
    const { productId = null, orderId = null, from = null } = (typeof to === 'string' ? null : to.params) ?? {};
    const ground = { clock: app.systemClock, router };
    if (path === CHECKOUT) return { path, flow: app.createCheckoutFlow(ground, productId) };
    if (path === CASHIER) return { path, flow: app.createCashierFlow(ground, { orderId, from, hasWebView: true }) };
    if (path === ORDERS) return { path, flow: app.createOrdersFlow(ground) };
    throw new Error(`a purchase never leads to ${path}`);
  }

  function draw(): void {
    const top = stack.at(-1);
    // Several calls in a row queue several draws; the first one settles the final stack and the
    // rest stop here.
    if (front.screen === top) return;
    front.blur?.();
    for (const [screen, unmount] of mounted) {
      if (stack.includes(screen)) continue;
      unmount?.();
      mounted.delete(screen);
    }
    for (const screen of stack) if (!mounted.has(screen)) mounted.set(screen, screen.flow?.start());
    front = { screen: top, blur: top?.flow?.focus?.() };
  }

  function show(next: Screen[]): void {
    if (stack.length === 0) throw new Error('a screen navigates after the sign-out');
    stack = next;
    note(`screens: ${stack.map(({ path }) => path.replace(/.*\W/, '')).join(' > ')}`);
    queueMicrotask(draw);
  }

  const router: ScreenRouter = {
    push: (to) => show([...stack, screenAt(to)]),
    replace: (to) => show([...stack.slice(0, -1), screenAt(to)]),
    back: () => show(stack.slice(0, -1)),
    canGoBack: () => stack.length > 1,
    dismissTo(to) {
      // From dashboard, checkout, cashier, a dismissal to the checkout keeps the first two, and
      // the old screen stays as it is, whatever params `to` carries. A path that is not on the
      // stack replaces the top.
      const at = stack.map(({ path }): string => path).lastIndexOf(pathOf(to));
      if (at < 0) router.replace(to);
      else show(stack.slice(0, at + 1));
    },
  };

  return {
    ...router,
    navigate: (to: Destination) => void (stack.at(-1)?.path === pathOf(to) || router.push(to)),
    /** The screen that the member sees. */
    front: () => front.screen,
    screens: () => stack,
    close(): void {
      stack = [];
      // Drawn at once, so blur and unmount are done when close returns. A draw still queued then
      // finds nothing to change.
      draw();
    },
  };
}

export type PlayedRouter = ReturnType<typeof playRouter>;

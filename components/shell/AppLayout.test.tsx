/*
 * Runs the real AppLayout in an in-memory router against a simulated shop, and watches what it
 * does about an open purchase and the payment switch. Each test begins with one yearly order
 * already submitted; what happens to that order before or after start() makes the case. Sign-in is
 * faked through a shared session object, and time moves only when a test advances the fake timers.
 */
import { act, renderRouter, screen } from 'expo-router/testing-library';
import { useReducer } from 'react';
import { Text } from 'react-native';

import { useAuth } from '@/hooks/useAuth';
import { draftOf, enterShop, FIRST_ORDER, settle, type Buyer } from '@/tests/fixtures/buyer';
import { changeAppState } from '@/tests/platform/app-state';
import { BRAND_FEATURES } from '@/utils/brand';
import { paymentSwitch } from '@/utils/commerce/payment-switch';
import { submitOrder } from '@/utils/commerce/purchase';
import { setGlobalToastManager } from '@/utils/notices/toast';

import { AppLayout } from './AppLayout';

jest.mock('@/hooks/useAuth', () => ({ useAuth: jest.fn() }));

/**
 * Changed in place by signOut, so beforeEach has to set it back to signed in.
 */
const session = { isAuthenticated: true, isLoading: false };
const toast = jest.fn();
/**
 * Set when the mocked useAuth is first rendered, so signOut works only after start().
 */
let drawAgain: () => void;
let buyer: Buyer;

// The fake timers come first so that the shop and the order already run on them. The mocked hook
// is given its behaviour anew each time because restoreAllMocks may remove it. The last reading of
// the calls is thrown away, to keep the setup's requests out of what the tests read.
beforeEach(async () => {
  jest.useFakeTimers();
  session.isAuthenticated = true;
  jest.mocked(useAuth).mockImplementation(() => {
    drawAgain = useReducer((count: number) => count + 1, 0)[1];
    return session as ReturnType<typeof useAuth>;
  });
  setGlobalToastManager(toast.mockClear());
  buyer = await enterShop();
  await settle(submitOrder(draftOf('YEARLY')));
  buyer.calls();
});
afterEach(() => jest.restoreAllMocks());

/**
 * The asynchronous form lets promises settle between timers, and act applies the resulting renders
 * before the test goes on.
 */
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

/**
 * Group names in parentheses are not part of a URL, so "/dashboard" opens '(app)/dashboard' inside
 * the layout. The second that passes gives the first requests time to be answered.
 */
async function start() {
  const routes = {
    '(auth)/login': () => <Text>sign in</Text>,
    '(app)/_layout': AppLayout,
    '(app)/dashboard': () => <Text>the dashboard</Text>,
    '(app)/kelo-orders': () => <Text>the orders</Text>,
  };
  renderRouter(routes, { initialUrl: '/dashboard' });
  await pass(1000);
}

/**
 * Changing the object alone causes no render, so the hook's own reducer is used to force one.
 */
function signOut() {
  session.isAuthenticated = false;
  act(() => drawAgain());
}

it('opens the orders for a purchase that is still open', async () => {
  await start();
  expect(screen.getByText('the orders')).toBeVisible();
  expect(toast).not.toHaveBeenCalled();
});

// Paying before start() stands for a payment made while the app was closed. Comparing the whole
// list of calls also proves that the toast came just once.
it('tells of a purchase that was paid while the app was closed', async () => {
  buyer.shop.pay(FIRST_ORDER);
  await start();
  expect(screen.getByText('the dashboard')).toBeVisible();
  expect(toast.mock.calls).toEqual([['购买成功，年付套餐已开通', 'success']]);
});

// The order's answer takes 3000 ms and the sign-out comes after 1000, so the answer arrives when
// nobody is signed in. The further 5000 ms reach well past it, and the "subscription" request
// shows that the silence is not due to a lack of activity.
it('tells nothing to a member who has signed out meanwhile', async () => {
  buyer.shop.pay(FIRST_ORDER);
  buyer.faults.set(`GET /api/v1/payment-orders/${FIRST_ORDER}`, { delayMs: 3000 });
  await start();
  signOut();
  await pass(5000);
  expect(buyer.calls()).toContain('subscription');
  expect(toast).not.toHaveBeenCalled();
});

// An order is open here too, yet the exact match allows no request but the one for the config.
it('looks for no purchase in a brand without a store', async () => {
  jest.spyOn(BRAND_FEATURES, 'reservation', 'get').mockReturnValue(false);
  await start();
  expect(buyer.calls()).toBe('config');
});

it('follows the payment switch at each return to the foreground, until the sign-out', async () => {
  await start();
  expect(paymentSwitch()).toBe('on');
  buyer.shop.config.purchaseEnabled = false;
  // This moves the clock ahead by 31 minutes without firing timers. The switch still reads "on" in
  // the background, so the later "off" comes from the return to the foreground.
  jest.setSystemTime(Date.now() + 31 * 60_000);
  changeAppState('background');
  await pass(1000);
  expect(paymentSwitch()).toBe('on');
  changeAppState('active');
  await pass(1000);
  expect(paymentSwitch()).toBe('off');
  signOut();
  // Coming to the foreground after the sign-out must not read the switch again, so it stays
  // "unknown".
  changeAppState('active');
  await pass(1000);
  expect(paymentSwitch()).toBe('unknown');
});

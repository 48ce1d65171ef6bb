/*
 * Drives the whole checkout flow as its screen would: open, tap, confirm, leave. The requests go
 * to a test service whose shop keeps real order states, while the router, the browser and the web
 * view probe are mocks. Faults set on a route replace or delay the service's answer. Assertions
 * read the view, the requests that were received, the shop's orders and the router's calls, so a
 * test that counts orders proves more than one that counts taps.
 */
import { openUrl } from '@/platform/open-url';
import { nativeWebViewState } from '@/platform/web-view-probe';
import { CREATE, enterShop, FIRST_ORDER, settle, type Buyer } from '@/tests/fixtures/buyer';
import { spyRouter } from '@/tests/fixtures/router';
import { changeAppState } from '@/tests/platform/app-state';
import type { Fault } from '@/tools/service/faults';
import { systemClock } from '@/utils/common/clock';
import { stopAll } from '@/utils/common/timers';
import { setGlobalToastManager } from '@/utils/notices/toast';
import { checkoutView, createCheckoutFlow } from '.';

// Resolves without opening anything, which stands for a browser that took the page.
jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(async () => {}) }));
jest.mock('@/platform/web-view-probe', () => ({ nativeWebViewState: jest.fn() }));

const PRODUCTS = 'GET /api/v1/subscription/products';
const USAGE = 'GET /api/v1/me/subscription/usage';
const PREVIEW = `${CREATE}/preview`;
const ORDERS = '/(app)/kelo-orders';
const CASHIER = { pathname: '/(app)/kelo-cashier', params: { orderId: String(FIRST_ORDER), from: 'checkout' } };
const MAY_EXIST = '订单可能已建立，请到购买记录查看，勿重复下单。';
const NO_CASHIER = '无法打开收银台，请稍后再试。';
const NOT_USED_UP = '当期流量尚未用完，暂不能购买重置包。';

const router = spyRouter();
const toast = jest.fn();
let buyer: Buyer;

/**
 * With no argument it moves the clock by nothing, but lets pending promises and timers that are
 * due run.
 */
const pass = (ms = 0) => jest.advanceTimersByTimeAsync(ms);
const sent = (where: string) => buyer.service.received(where).length;
const answer = (data: object): Fault => ({ body: { code: 0, success: true, data } });

/**
 * Opens a checkout the way a mounted screen does: `start` for the mount, then `focus` for being in
 * front. Both return their own undo, so a test can cover the screen with `cover` alone or take it
 * away with `leave`. `view` computes from the store at each call, so call it again after a step.
 */
async function open(productId = 'MONTHLY') {
  const flow = createCheckoutFlow({ clock: systemClock, router }, productId);
  const unmount = flow.start();
  const cover = flow.focus();
  const leave = stopAll(cover, unmount);
  await pass();
  return { ...flow, cover, leave, view: () => checkoutView(flow.store.get()) };
}

type Flow = Awaited<ReturnType<typeof open>>;

/**
 * The quota is used up before the screen opens, because the checkout reads the usage while it
 * loads and blocks a reset that is not due.
 */
function openReset() {
  buyer.service.state.memberships.useUpQuota(buyer.member);
  return open('TRAFFIC_RESET');
}

beforeEach(async () => {
  // Months count from 0, so this is 7 March 2026, 09:05 local time. The dates in the expected
  // texts below derive from it.
  jest.useFakeTimers({ now: new Date(2026, 2, 7, 9, 5) });
  // Clears the recorded calls but keeps the implementations, so the mocked `openUrl` still
  // resolves.
  jest.clearAllMocks();
  // Most tests go through the app's own cashier screen. Those that need the browser set
  // 'no_module' themselves.
  jest.mocked(nativeWebViewState).mockReturnValue('ok');
  buyer = await enterShop();
});

describe('loading', () => {
  it('shows the product with the account and its plan, and keeps a chosen method while it is offered', async () => {
    // ALIPAYH5 comes last here and is still preselected, so the order of the list does not decide.
    buyer.shop.products[0]!.availablePaymentMethods = ['CARD', 'WECHAT', 'ALIPAYH5'];
    const flow = await open();
    expect(flow.view()).toMatchObject({ state: 'ready', account: 'member', method: 'ALIPAYH5', renewing: true });
    // The usage matters to a reset alone, so a plan does not ask for it.
    expect(sent(USAGE)).toBe(0);

    flow.selectMethod('WECHAT');
    // Reloading with both requests failing must keep the choice and the account's name, and admit
    // that the plan is no longer known.
    buyer.faults.set('GET /api/v1/account/profile', { status: 500 });
    buyer.faults.set('GET /api/v1/me/subscription', { status: 500 });
    await settle(flow.loadCheckout());
    expect(flow.view()).toMatchObject({ method: 'WECHAT', account: 'member', subscriptionKnown: false });

    // The chosen WECHAT is withdrawn, so the choice falls to a method that is still offered, even
    // one without a label of its own.
    buyer.shop.products[0]!.availablePaymentMethods = ['CARD'];
    await settle(flow.loadCheckout());
    expect(flow.view().method).toBe('CARD');
  });

  it.each([
    [{ eligible: true }, '150000000000', null],
    [{ eligible: true }, '0', '本次重置流量暂时无法确认，请稍后再试。'],
    [{ reason: 'QUOTA_NOT_EXHAUSTED' }, '1', NOT_USED_UP],
    [{ reason: 'NETWORK_ERROR' }, '1', '当前不符合购买重置包的条件。'],
    [null, '', '流量数据暂时无法取得，请稍后再试。'],
  ])('a reset under any name with %j and %s bytes is blocked by: %s', async (resetEligibility, periodQuotaBytes, reason) => {
    // Eligibility and the size of the reset are judged apart: a member who is eligible is still
    // blocked when the quota to restore is 0 bytes.
    const usage = { quotaPolicy: 'ACCOUNT_PERIOD_QUOTA_V1', resetEligibility, nextResetPolicy: { periodQuotaBytes } };
    buyer.faults.set(USAGE, resetEligibility ? answer(usage) : { refuse: 'QUOTA_UNAVAILABLE' });
    // Renamed, so that the reset has to be recognised by something other than its product id.
    buyer.shop.products[3]!.productId = 'TOP_UP';
    expect((await open('TOP_UP')).view()).toMatchObject({ state: 'ready', blockedReason: reason });
  });
});

describe('a plan', () => {
  it('is ordered once for two taps, by the chosen method, and leads to the cashier', async () => {
    const flow = await open();
    flow.selectMethod('WECHAT');
    // The second tap arrives while the first is under way, the third after the screen was locked
    // for leaving. Neither may send another order.
    await settle(Promise.all([flow.submit(), flow.submit()]));
    await settle(flow.submit());
    expect(sent(CREATE)).toBe(1);
    expect(buyer.shop.orders()).toMatchObject([{ paymentMethod: 'WECHAT' }]);
    expect(router.replace.mock.calls).toEqual([[CASHIER]]);
    expect(flow.view()).toMatchObject({ locked: true, submitting: false, message: null });
  });

  it('finds the same order with the next tap when the browser refused the page', async () => {
    jest.mocked(nativeWebViewState).mockReturnValue('no_module');
    // Rejects once only, so the second tap gets its page.
    jest.mocked(openUrl).mockRejectedValueOnce(new Error('refused'));
    const flow = await open();
    await settle(flow.submit());
    // The screen must stay unlocked after the failure, or the member could not tap again.
    expect(flow.view()).toMatchObject({ locked: false, message: { text: NO_CASHIER } });
    await settle(flow.submit());
    expect(buyer.shop.orders()).toHaveLength(1);
    // With the page in the browser, the app goes on to the list of orders and not to its own
    // cashier.
    expect(router.replace.mock.calls).toEqual([[ORDERS]]);
  });

  it.each([
    ['PAID', [[ORDERS]], undefined],
    ['PAYMENT_FAILED', [], expect.stringContaining('本订单未确认付款')],
  ])('never opens the payment page of an order that comes back %s', async (paymentStatus, ways, text) => {
    setGlobalToastManager(toast);
    const { orderId } = buyer.shop.add(buyer.member, { stage: 'applied' });
    const cashierUrl = `https://pay.veltrane.test/orders/${orderId}`;
    // The reply carries a payment address in both cases. The status has to win over it: a paid
    // order leads to the orders, a failed one keeps the member here with a message.
    buyer.faults.set(CREATE, answer({ orderId, paymentStatus, entitlementStatus: 'APPLIED', cashierUrl }));
    const flow = await open();
    await settle(flow.submit());
    expect([router.replace.mock.calls, flow.view().message?.text]).toEqual([ways, text]);
    expect(toast).not.toHaveBeenCalled();
  });

  it('that was bought before answers a tap with its own time, and only the next visit buys again', async () => {
    setGlobalToastManager(toast);
    await settle((await open()).submit());
    buyer.shop.pay(FIRST_ORDER);
    // Twenty days later the answer must still show the order's own time, 2026/03/07 09:05, and not
    // the time of the tap.
    await pass(20 * 86_400_000);
    await settle((await open()).submit());
    expect(toast.mock.calls).toEqual([['月付套餐已于 2026/03/07 09:05 开通，本次未重复下单', 'info']]);
    expect(router.dismissTo.mock.calls).toEqual([['/(app)/dashboard']]);
    // The remembered purchase is cleared once it has been reported, which is what lets the next
    // visit make a second order.
    expect(buyer.record('pending')).toBeNull();
    await settle((await open()).submit());
    expect(buyer.shop.orders()).toHaveLength(2);
  });

  it('whose earlier order ran out says so of that order, and is bought by the next tap', async () => {
    await settle((await open()).submit());
    // Sixteen minutes are enough for the test shop to let the unpaid order expire.
    await pass(16 * 60_000);
    const flow = await open();
    await settle(flow.submit());
    const ended = '原订单状态：已过期。已超过付款期限，不可继续支付。若已付款，请联系客服核查原订单。';
    expect(flow.view().message?.text).toBe(`${ended}\n如需购买，请再次点击下单。`);
    await settle(flow.submit());
    // The newest order comes first, so the expired one is second.
    expect(buyer.shop.orders()).toMatchObject([{ stage: 'open' }, { stage: 'expired' }]);
  });

  it.each([
    ['has left', (flow: Flow) => flow.leave(), []],
    ['is on another screen', (flow: Flow) => flow.cover(), []],
    ['is in another app', () => changeAppState('background'), [[ORDERS]]],
  ])('opens no page over a member who %s when it is made, and his next tap finds the order', async (_, go, ways) => {
    // Without a web view the page would go to the browser, so a call of `openUrl` shows whether it
    // was opened.
    jest.mocked(nativeWebViewState).mockReturnValue('no_module');
    const flow = await open();
    // Not awaited, so that the member is gone before the order's reply arrives.
    const submitted = flow.submit();
    go(flow);
    await settle(submitted);
    // A screen that was left or covered does not navigate. One whose app is in the background is
    // still in front within the app, so it moves to the orders, but opens no browser.
    expect([jest.mocked(openUrl).mock.calls, router.replace.mock.calls]).toEqual([[], ways]);
    changeAppState('active');
    await settle((await open()).submit());
    expect(buyer.shop.orders()).toHaveLength(1);
    // One call in all, made by the second tap, while the shop still holds a single order.
    expect(openUrl).toHaveBeenCalledTimes(1);
  });

  const RATE_LIMIT = '滚动24小时内建单次数已达上限。';
  // The wait is in seconds and is worded in minutes, rounded up: 30 becomes 1 and 121 becomes 3.
  const limited = (retryAfter: number) => ({ refuse: 'ORDER_CREATE_RATE_LIMITED', data: { retryAfter } });

  // The third column tells whether the message points to the orders. It does after a 503 or a
  // stall, where an order may exist. It does not when the product or method was refused or the
  // connection was never made. `toEqual` takes an undefined `orders` as absent.
  it.each<[Fault, string, object | undefined]>([
    [limited(30), `${RATE_LIMIT}请约1分钟后再试。`, {}],
    [limited(121), `${RATE_LIMIT}请约3分钟后再试。`, {}],
    [{ refuse: 'PRODUCT_UNAVAILABLE' }, '套餐或支付方式暂不可用，请重新查看套餐。', undefined],
    [{ refuse: 'PAYMENT_METHOD_UNAVAILABLE' }, '该支付方式暂不可用，请选择其他支付方式。', undefined],
    [{ transport: 'refused' }, '网络连接失败，请检查网络后重试。', undefined],
    [{ status: 503 }, '服务器繁忙，订单可能已建立，请到购买记录查看。', {}],
    [{ transport: 'stall' }, '付款处理暂时异常，请返回购买记录确认状态。', {}],
  ])('words %j, and may be tried again', async (fault, text, orders) => {
    buyer.faults.set(CREATE, fault);
    const flow = await open();
    await settle(flow.submit());
    expect(flow.view().message).toEqual({ text, tone: 'error', orders });
    expect(flow.view()).toMatchObject({ state: 'ready', locked: false, submitting: false });
  });

  // The same refusals read differently here: after a first send without an answer, a refusal of
  // the repeat does not prove that no order was made. So each of these points to the orders, even
  // a refused connection.
  it.each<[Fault, string]>([
    [{ refuse: 'ORDER_CREATE_RATE_LIMITED' }, RATE_LIMIT + MAY_EXIST],
    [{ refuse: 'PRODUCT_UNAVAILABLE' }, `下单结果未确认。${MAY_EXIST}`],
    [{ refuse: 'INVALID_PURCHASE_REQUEST' }, `下单结果未确认。${MAY_EXIST}`],
    [{ refuse: 'IDEMPOTENCY_CONFLICT' }, '订单状态已变更，请查看购买记录。'],
    [{ transport: 'refused' }, '付款处理暂时异常，请返回购买记录确认状态。'],
  ])('after a send that may have landed, %j points to the orders', async (fault, text) => {
    buyer.faults.set(CREATE, fault);
    // Stalls one request only. The repeat within the same tap then meets the fault set above, so
    // this order of calls matters.
    buyer.faults.set(CREATE, { transport: 'stall', times: 1 });
    const flow = await open();
    await settle(flow.submit());
    expect(flow.view().message).toEqual({ text, tone: 'error', orders: {} });
  });

  it('reads the offer again when it has changed, and keeps the message meanwhile', async () => {
    const flow = await open();
    // The screen still holds the old price snapshot, so its order no longer matches the offer.
    Object.assign(buyer.shop.products[0]!, { priceSnapshotId: 'new', paymentAmount: '30.00' });
    await settle(flow.submit());
    expect(flow.view()).toMatchObject({ item: { paymentAmount: '30.00' }, message: { tone: 'error' } });
    // Choosing a method is a new start for the member, so the old message goes.
    flow.selectMethod('WECHAT');
    expect(flow.view().message).toBeNull();
  });
});

describe('an error of the payment provider', () => {
  // Makes the next order fail at the provider although the order itself exists; `leaves` is the
  // state in which the shop keeps it.
  async function strike(providerErrorCode: string, leaves: 'open' | 'verifying') {
    buyer.shop.failNextCreate({ errorCode: 'PAYMENT_PROVIDER_REJECTED', providerErrorCode, leaves });
    const flow = await open();
    await settle(flow.submit());
    return flow;
  }

  // Only an order that is open, under an error that does not rule out its payment method, can be
  // resumed. One that is being verified might be paid twice, and code 102 asks for another method.
  it.each([
    ['131', 'open', '付款服务暂时无法使用，请稍后再试。\n原订单可继续付款。', FIRST_ORDER],
    ['131', 'verifying', '付款服务暂时无法使用，请稍后再试。\n原订单状态：付款确认中。正在核对原订单，请勿重复付款。', undefined],
    ['102', 'open', '此付款方式暂停服务，请选择其他付款方式。', undefined],
  ] as const)('%s that leaves the order %s tells of it', async (code, leaves, text, resume) => {
    expect((await strike(code, leaves)).view().message).toEqual({ text, tone: 'error', orders: {}, resume });
  });

  it('offers its order again when the page did not open, and not once it is being paid', async () => {
    const flow = await strike('131', 'open');
    // An address that is neither http nor https, so no payment page can be opened from it and the
    // offer to resume stays.
    buyer.shop.order(FIRST_ORDER).says = { cashierUrl: 'intent://pay' };
    await settle(flow.resumeOriginal());
    expect(flow.view().message).toMatchObject({ text: NO_CASHIER, resume: FIRST_ORDER });
    expect(buyer.record('tracked')).toMatchObject({ orderId: FIRST_ORDER });

    // Paid in the meantime: the message now gives the order's status, and without `resume` there
    // is no way left to pay it again.
    buyer.shop.move(FIRST_ORDER, 'paid');
    await settle(flow.resumeOriginal());
    expect(flow.view().message).toEqual({ text: expect.stringMatching(/^原订单状态：已付款/), tone: 'error', orders: {} });
    expect(router.replace).not.toHaveBeenCalled();
  });
});

describe('a traffic reset', () => {
  it('is ordered only from its confirmation, which cannot be closed while it is sent', async () => {
    const flow = await openReset();
    await settle(Promise.all([flow.submit(), flow.submit()]));
    // Two taps ask for one preview, and nothing is ordered before the confirmation.
    expect([sent(PREVIEW), sent(CREATE)]).toEqual([1, 0]);
    // The date is 30 days after the start of the test. The hour is left open, as it shifts in a
    // time zone that changes its clocks in between.
    expect(flow.view().confirm).toEqual({
      reset: true,
      name: '流量重置包',
      amount: '12.00',
      lines: ['恢复当期可用 150 GB', expect.stringMatching(/^本期流量可用至 2026-04-06 \d\d:05$/)],
      note: '不延长套餐，付款后不退款。',
    });

    // Both calls start before either is awaited, so the second meets a purchase under way and
    // `closeConfirm` comes while it is being sent.
    const paid = Promise.all([flow.confirmPay(), flow.confirmPay()]);
    flow.closeConfirm('x');
    expect(flow.view().confirm).not.toBeNull();
    await settle(paid);
    expect([sent(CREATE), flow.view().confirm]).toEqual([1, null]);
    expect(router.replace.mock.calls).toEqual([[CASHIER]]);
  });

  const quotaSnapshot = { version: 3, resetPolicy: { periodQuotaBytes: '150000000000' } };
  // A complete preview, which the tests below change one part at a time. It has no expiry, so the
  // dialog does not run out unless a test adds one.
  const PREVIEWED = { checkoutId: 'c', amount: '12.00', quotaSnapshot, quotaValidUntil: '2026-04-01T00:00:00Z' };

  // The service's times span ten minutes, 600 000 ms. After 599 000 ms one second is left and the
  // order is sent; at exactly 600 000 ms nothing is left and it is not. "never" is no date, so
  // there is no limit even a day later. The year 2001 is far from the phone's 2026, which shows
  // that only the span counts.
  it.each([
    ['2001-01-01T00:10:00Z', 599_000, 1],
    ['2001-01-01T00:10:00Z', 600_000, 0],
    ['never', 86_400_000, 1],
  ])("held until %s by the service's clock, and paid after %i ms, sends %i", async (expiresAt, waitMs, count) => {
    buyer.faults.set(PREVIEW, answer({ ...PREVIEWED, serverTime: '2001-01-01T00:00:00Z', expiresAt }));
    const flow = await openReset();
    await flow.submit();
    await pass(waitMs);
    await settle(flow.confirmPay());
    // The flow may repeat a create that fails, so this tests whether one was sent and not how
    // many.
    expect([Math.min(1, sent(CREATE)), flow.view().confirm]).toEqual([count, null]);
    expect(flow.view().message?.text === '确认已逾时，请重新确认购买。').toBe(count === 0);
  });

  // The gaps are tested in order: amount, time, then snapshot. The second row lacks both the time
  // and the snapshot, and the time is what it names.
  it.each([
    [{ amount: ' ' }, '付款金额暂时无法确认，暂不可售，请稍后再试。'],
    [{ quotaValidUntil: null, quotaSnapshot: null }, '本期流量可用时间暂时无法确认，请稍后再试。'],
    [{ quotaSnapshot: { ...quotaSnapshot, version: 4 } }, '本次重置流量暂时无法确认，请稍后再试。'],
    [{ quotaSnapshot: { version: 3, resetPolicy: { periodQuotaBytes: '0' } } }, '本次重置流量暂时无法确认，请稍后再试。'],
  ])('is not offered on a preview with %j', async (change, text) => {
    buyer.faults.set(PREVIEW, answer({ ...PREVIEWED, ...change }));
    const flow = await openReset();
    await settle(flow.submit());
    expect(flow.view()).toMatchObject({ confirm: null, message: { text } });
  });

  it('stays blocked by the service although the usage that is read again allows it', async () => {
    buyer.faults.set(PREVIEW, { refuse: 'QUOTA_NOT_EXHAUSTED' });
    const flow = await openReset();
    await settle(flow.submit());
    // Once for opening the screen and once more after the refusal.
    expect(sent(PRODUCTS)).toBe(2);
    // The usage that was read again says the quota is used up. The service's refusal has to
    // outlast it, or the member would be sent round in a circle.
    expect(flow.view()).toMatchObject({ state: 'ready', blockedReason: NOT_USED_UP });
  });

  it('points to the reset that is being paid already', async () => {
    const flow = await openReset();
    // Added after the screen has loaded, so the checkout learns of the other order only from the
    // service.
    buyer.shop.add(buyer.member, { productId: 'TRAFFIC_RESET' });
    await settle(flow.submit());
    await settle(flow.confirmPay());
    const message = { text: '已有一笔处理中的订单，请查看购买记录，勿重复付款。', orders: {} };
    expect(flow.view()).toMatchObject({ confirm: null, message });
  });
});

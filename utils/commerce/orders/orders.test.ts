/*
 * Drives the orders screen against a simulated service and shop under fake timers, and checks its
 * cards, notices, toasts and ways out. `openScreen` starts and focuses the flow and lets the first
 * replies arrive. The shop then moves orders on unseen by the screen, while `service.faults`
 * delays or spoils chosen replies to stage races. Each test begins with a new service, shop and
 * member.
 */
import { copyText } from '@/platform/clipboard';
import { openUrl } from '@/platform/open-url';
import { enterShop, type Buyer } from '@/tests/fixtures/buyer';
import { spyRouter } from '@/tests/fixtures/router';
import { changeAppState } from '@/tests/platform/app-state';
import { saveTracked } from '@/utils/commerce/purchase';
import { systemClock } from '@/utils/common/clock';
import { stopAll } from '@/utils/common/timers';
import { setGlobalToastManager } from '@/utils/notices/toast';
import { createOrdersFlow, orderCards, orderNotices } from '.';

jest.mock('@/platform/clipboard', () => ({ copyText: jest.fn() }));
jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(async () => {}) }));

const LIST = 'GET /api/v1/payment-orders';
/**
 * The route of a single order, which is counted apart from `LIST`.
 */
const query = (orderId: number) => `${LIST}/${orderId}`;
const DAY = 86_400_000;
const NO_CASHIER = '无法打开收银台，请稍后再试。';

const toast = jest.fn();
const router = spyRouter();
let service: Buyer['service'];
let shop: Buyer['shop'];
let member: Buyer['member'];
/**
 * Does nothing until a screen is opened, so that `afterEach` can call it without asking.
 */
let closeScreen = () => {};

/**
 * Even 0 ms lets waiting promises and due timers run, which is how a reply without a delay
 * arrives.
 */
const pass = (ms = 0) => jest.advanceTimersByTimeAsync(ms);
const add = (made?: Parameters<typeof shop.add>[1]) => shop.add(member, made).orderId;
const queries = (orderId: number) => service.received(query(orderId)).length;

/** An order that this phone left open. */
async function leftOpen(made?: Parameters<typeof add>[0]): Promise<number> {
  const orderId = add(made);
  await saveTracked(orderId);
  return orderId;
}

async function openScreen() {
  const flow = createOrdersFlow({ clock: systemClock, router });
  const unmount = flow.start();
  const blur = flow.focus();
  // Blur comes before unmount. Tests that need a screen covered but still mounted call `blur`
  // alone.
  closeScreen = stopAll(blur, unmount);
  await pass();
  // The getter itself, so that `state()`, `cards()` and `notices()` each read the store at the
  // time of the call.
  const state = flow.store.get;
  return { ...flow, blur, state, cards: () => orderCards(state(), flow), notices: () => orderNotices(state(), Date.now()) };
}

/**
 * No time passes between the two changes, so no delayed reply can slip in while the app is in the
 * background.
 */
async function leaveAndReturn(): Promise<void> {
  changeAppState('background');
  changeAppState('active');
  await pass();
}

beforeEach(async () => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  setGlobalToastManager(toast);
  // The app state outlives a test, and some tests leave it in the background.
  changeAppState('active');
  ({ service, shop, member } = await enterShop());
});

afterEach(() => closeScreen());

describe('the list', () => {
  it('words each order and offers what can be done with it', async () => {
    Object.assign(shop.products[0]!, { displayName: '春季特惠' });
    service.state.memberships.useUpQuota(member);
    // Values that a card cannot use as they are: the unreadable date becomes a dash, the missing
    // number leaves the payment method alone in `meta`, and version 0 matches no named product, so
    // the generic name appears.
    const odd = { merchantOrderId: null, amount: '面议', createdAt: 'never', paymentMethod: 'CARD', planVersion: 0 };
    shop.order(add({ stage: 'failed' })).says = odd;
    add({ productId: 'TRAFFIC_RESET', stage: 'applied' });
    add({ stage: 'applied' });
    shop.order(add({ paymentMethod: 'WECHAT' })).says = { amount: 12, merchantOrderId: 'NO-4' };

    const cards = (await openScreen()).cards();
    // The newest order comes first, so the cards stand in the reverse of the order in which they
    // were added.
    expect(cards).toMatchObject([
      { name: '春季特惠', label: '等待付款', amountText: '¥12.00 CNY', meta: 'NO-4 · 微信支付', showSupport: false },
      { label: '已开通', desc: '', showSupport: false },
      { label: '流量重置完成', desc: '恢复额度，不清除用量记录。' },
      { name: '月付套餐', label: '付款失败', amountText: '¥面议 CNY', meta: 'CARD', createdAt: '—', showSupport: true },
    ]);
    // Asks for the key itself, since a handler that is present but undefined would still count as
    // offered.
    expect(cards.map((card) => 'onResume' in card)).toEqual([true, false, false, false]);
    expect(cards.map((card) => 'onCopyOrderNo' in card)).toEqual([true, true, true, false]);
  });

  it('shows an error only while it has never been read, and asks for the products once', async () => {
    add();
    // The reply succeeds but holds no list. That has to read as an error and not as "no orders".
    service.faults.set(LIST, { body: { code: 0, msg: '', data: null }, times: 1 });
    const screen = await openScreen();
    expect(screen.state().state).toBe('error');
    await screen.loadOrders();
    // Without `times` this fault stays, so the reload on return fails; the one card must remain.
    service.faults.set(LIST, { status: 500 });
    await leaveAndReturn();
    expect([screen.state().state, screen.cards().length]).toEqual(['ready', 1]);
    // The list was loaded three times by now, and the products were asked for with the first load
    // alone.
    expect(service.received('GET /api/v1/subscription/products')).toHaveLength(1);
  });

  it('shows a plan as his although the first answer on the subscription was lost', async () => {
    add({ stage: 'applied' });
    // Without the subscription version the card would read 开通待核对. The list asks a second time
    // within the same load, and that reply brings the version.
    service.faults.set('GET /api/v1/me/subscription', { transport: 'reset', times: 1 });
    expect((await openScreen()).cards()).toMatchObject([{ label: '已开通' }]);
  });

  it('adds pages without doubles or gaps, and starts again from the first', async () => {
    // With the 44 that follow there are 45 orders, so this one lies on the third page of 20. It is
    // also the one being followed.
    const oldest = await leftOpen();
    shop.fill(member, 44);
    // Its answer comes after the first page, so it has to be put above a list that does not
    // contain it.
    service.faults.set(query(oldest), { delayMs: 100, times: 1 });
    const screen = await openScreen();
    // Ids are counted from the oldest order: 0 is the followed one and 44 the newest.
    const ids = () => screen.cards().map(({ orderId }) => orderId - oldest);
    const newest = (count: number) => Array.from({ length: count }, (_, i) => 44 - i);
    await pass(100);
    expect(ids()).toEqual([0, ...newest(20)]);

    // A page that cannot be read must leave the cursor in place, so that the next call asks for
    // the same page again.
    service.faults.set(LIST, { body: { code: 0, msg: '', data: null }, times: 1 });
    await screen.loadMoreOrders();
    await Promise.all([screen.loadMoreOrders(), screen.loadMoreOrders()]);
    // The first load, the spoiled page and one request shared by the two simultaneous calls make
    // three.
    expect(service.received(LIST)).toHaveLength(3);

    // The delay hits the page that is asked for first, so the reload overtakes it. The late page
    // belongs behind 40 orders and would leave a gap behind the new 20, so it is dropped.
    service.faults.set(LIST, { delayMs: 100, times: 1 });
    await Promise.all([screen.loadMoreOrders(), screen.loadOrders(), pass(100)]);
    expect(ids()).toEqual(newest(20));

    // The reload took the followed order off the top, and the query puts it back.
    await screen.manualQuery();
    await screen.loadMoreOrders();
    await screen.loadMoreOrders();
    // The last page holds five orders, the followed one among them. It is shown already, so four
    // are added and 0 appears once.
    expect(ids()).toEqual([0, ...newest(44)]);
    expect(screen.state().nextCursor).toBeNull();
  });

  it('says whether an order number was copied', async () => {
    // Copied, refused and failed: the last two must sound the same to the member.
    jest.mocked(copyText).mockResolvedValueOnce(true).mockResolvedValueOnce(false).mockRejectedValueOnce(new Error('no'));
    const screen = await openScreen();
    for (let tap = 0; tap < 3; tap++) await screen.copyOrderNo('NO-1');
    const failure = ['复制失败，请手动记下单号', 'error'];
    expect(toast.mock.calls).toEqual([['单号已复制', 'success'], failure, failure]);
  });
});

describe('an open purchase', () => {
  it('is polled for two minutes with a warning once it is paid, and leads home when it is applied', async () => {
    const orderId = await leftOpen();
    const screen = await openScreen();
    expect(screen.notices()).toEqual([]);
    shop.move(orderId, 'paid');
    await pass(119_000);
    expect(screen.notices()).toEqual(['原订单结果尚未完成，请勿重复付款。']);
    // Without jitter the polls fall at 0, 5, 15, 35, 65 and 95 seconds. With the most jitter the
    // sixth falls at 114, so six is right for any random value.
    expect(queries(orderId)).toBe(6);

    await pass(600_000);
    // The seventh poll was planned while the window was still open. After it the two minutes are
    // over, so no other follows and the notice turns to the slow wording.
    expect([queries(orderId), screen.state().pollPaused]).toEqual([7, true]);
    expect(screen.notices()).toEqual(['已付款，等待开通。无需再次付款，如长时间未开通请联系客服。']);
    await leaveAndReturn();
    // Coming back asks at once and opens a new window.
    expect([queries(orderId), screen.state().pollPaused]).toEqual([8, false]);

    shop.move(orderId, 'applied');
    // Ten more minutes, to show that a settled order is told of once and leads home once.
    await pass(600_000);
    expect(toast.mock.calls).toEqual([['购买成功，月付套餐已开通', 'success']]);
    expect(router.dismissTo.mock.calls).toEqual([['/(app)/dashboard']]);
  });

  it('waits as long as the service asks, and pauses with a warning when its order stays unknown', async () => {
    const orderId = await leftOpen();
    // The fault set last answers first: the first poll is told to wait 20 seconds and the second
    // 45.
    service.faults.set(query(orderId), { status: 429, headers: { 'retry-after': '45' }, times: 1 });
    service.faults.set(query(orderId), { status: 429, headers: { 'retry-after': '20' }, times: 1 });
    const screen = await openScreen();
    await pass(19_999);
    expect([queries(orderId), screen.state().pollPaused]).toEqual([1, false]);
    await pass(1);
    // The second poll runs at exactly 20 seconds, later than its own delay of 5 to 6. A wait of 45
    // is over the limit of 30, so polling pauses instead of waiting.
    expect(screen.state().pollPaused).toBe(true);
    expect(screen.notices()).toEqual(['原订单结果待确认，请稍后手动查询，勿重复下单。']);

    await screen.manualQuery();
    expect([screen.notices(), screen.state().pollPaused]).toEqual([[], false]);
  });

  it.each(['the background', 'another screen'])('is not polled behind %s, and a stale answer is asked anew', async (cover) => {
    const orderId = await leftOpen();
    const screen = await openScreen();
    // Each `focus` hands out its own end, so the variable must follow the latest one.
    let { blur } = screen;
    const hide = () => (cover === 'the background' ? changeAppState('background') : blur());
    const show = () => (cover === 'the background' ? changeAppState('active') : (blur = screen.focus()));
    hide();
    await pass(60_000);
    expect(queries(orderId)).toBe(1);

    // This reply is a second under way while the member hides the screen, pays and returns. It is
    // out of date on arrival, so a third query has to bring the success.
    service.faults.set(query(orderId), { after: true, delayMs: 1_000, times: 1 });
    show();
    await pass();
    hide();
    shop.pay(orderId);
    show();
    await pass(1_000);
    expect([queries(orderId), toast.mock.calls.length]).toEqual([3, 1]);
    blur();
  });

  // The two functions run before and after the answer arrives, and the number counts the ways
  // home. A member who returns to the screen is led home; one whose screen has closed gets the
  // toast alone.
  it.each([
    ['the screen is closed', () => closeScreen(), () => {}, 0],
    ['the app is in the background', () => changeAppState('background'), () => changeAppState('active'), 1],
    ['the screen is hidden and never shown again', () => changeAppState('background'), () => closeScreen(), 0],
  ])('is told once when its success comes while %s', async (_, before, after, waysHome) => {
    const orderId = await leftOpen({ stage: 'applied' });
    service.faults.set(query(orderId), { delayMs: 1_000, times: 1 });
    await openScreen();
    before();
    await pass(1_000);
    after();
    // A minute more, in which a second toast would show up.
    await pass(60_000);
    expect(toast).toHaveBeenCalledTimes(1);
    expect(router.dismissTo).toHaveBeenCalledTimes(waysHome);
  });

  // Five days are far beyond the hour in which a success counts as new, and after a clock set back
  // its age is unknown. Both must give the wording with the time.
  it.each([
    ['days later', 5 * DAY],
    ['after the clock was set back', -DAY],
  ])('is told with its time when its screen, covered when the answer came, closes %s', async (_, awayMs) => {
    const orderId = await leftOpen({ stage: 'applied' });
    service.faults.set(query(orderId), { delayMs: 1_000, times: 1 });
    const screen = await openScreen();
    screen.blur();
    await pass(1_000);
    // Moves the date without firing timers, so nothing is polled on the way.
    jest.setSystemTime(Date.now() + awayMs);
    closeScreen();
    expect(toast.mock.calls).toEqual([[expect.stringMatching(/^月付套餐已于 .* 开通$/), 'success']]);
  });

  it('is polled no longer because the clock was set back', async () => {
    await leftOpen();
    const screen = await openScreen();
    // Measured by the date alone, the window would now last a day longer. Three minutes of timers
    // must be enough to end it.
    jest.setSystemTime(Date.now() - DAY);
    await pass(180_000);
    expect(screen.state().pollPaused).toBe(true);
  });
});

describe('paying after all', () => {
  it('opens the page once until the member is back, and is followed also after a restart', async () => {
    const order = { orderId: add() };
    const screen = await openScreen();
    // Two taps at once and a third after the page has opened must lead to one page.
    await Promise.all([screen.resumePayment(order), screen.resumePayment(order)]);
    await screen.resumePayment(order);
    expect(jest.mocked(openUrl).mock.calls).toEqual([[`https://pay.veltrane.test/orders/${order.orderId}`]]);
    await leaveAndReturn();
    await screen.resumePayment(order);
    expect(openUrl).toHaveBeenCalledTimes(2);

    // This order was never saved by `leftOpen`. The toast on the second screen therefore shows
    // that paying made it the followed one.
    closeScreen();
    shop.pay(order.orderId);
    await openScreen();
    expect(toast).toHaveBeenCalledTimes(1);
  });

  // The app stays active in both cases, so no return to the foreground sets off a poll; paying
  // itself has to start it.
  it.each(['beside the app', 'not at all'])('is followed on this screen when the page opened %s', async (where) => {
    if (where === 'not at all') jest.mocked(openUrl).mockRejectedValueOnce(new Error('blocked'));
    const orderId = add();
    const screen = await openScreen();
    await screen.resumePayment({ orderId });
    shop.move(orderId, 'paid');
    // The first delay is 5 seconds and at most 6 with jitter.
    await pass(6_000);
    expect(screen.cards()).toMatchObject([{ label: '已付款／等待开通' }]);
    await pass(600_000);
    expect(screen.state().pollPaused).toBe(true);
  });

  it('tells when the order cannot be read or the page does not open; an expired one opens nothing, quietly', async () => {
    const order = { orderId: add() };
    const screen = await openScreen();
    // The first tap fails on reading the order, the second on opening the page. Both must end in
    // the same notice.
    service.faults.set(query(order.orderId), { status: 500, times: 1 });
    await screen.resumePayment(order);
    expect(screen.notices()).toEqual([NO_CASHIER]);
    jest.mocked(openUrl).mockRejectedValueOnce(new Error('blocked'));
    await screen.resumePayment(order);
    expect(screen.notices()).toEqual([NO_CASHIER]);

    shop.move(order.orderId, 'expired');
    await screen.resumePayment(order);
    await pass(600_000);
    expect([screen.cards()[0]?.label, screen.notices(), screen.state().pollPaused]).toEqual(['已过期', [], false]);
    // One query for each tap and one attempt to open a page. Ten minutes added no query, so the
    // expired order is not followed.
    expect([queries(order.orderId), jest.mocked(openUrl).mock.calls.length]).toEqual([3, 1]);
  });

  it('opens no page over the screen to which the member has gone on meanwhile', async () => {
    const orderId = add();
    const screen = await openScreen();
    service.faults.set(query(orderId), { delayMs: 1_000, times: 1 });
    void screen.resumePayment({ orderId });
    // The screen loses focus while the order is still being read, so the reply must not open
    // anything.
    screen.blur();
    await pass(1_000);
    expect(openUrl).not.toHaveBeenCalled();
  });

  it('opens one page although the member returns and taps again while the order is asked about', async () => {
    const order = { orderId: add() };
    const screen = await openScreen();
    // The first tap waits a second for its order while the member leaves, returns and taps again.
    // Whichever tap opens the page, the others must not open a second one.
    service.faults.set(query(order.orderId), { delayMs: 1_000, times: 1 });
    void screen.resumePayment(order);
    await pass();
    await leaveAndReturn();
    await screen.resumePayment(order);
    await pass(1_000);
    await screen.resumePayment(order);
    expect(openUrl).toHaveBeenCalledTimes(1);
  });

  it('tells that the order is paid already, also when a poll is under way and the member leaves', async () => {
    const orderId = await leftOpen();
    const screen = await openScreen();
    // Hits the poll that the return sets off, which is asked before the payment. The tap asks for
    // itself and learns of it.
    service.faults.set(query(orderId), { after: true, delayMs: 1_000, times: 1 });
    await leaveAndReturn();
    shop.pay(orderId);
    await screen.resumePayment({ orderId });
    closeScreen();
    // The late poll still arrives after closing and must not cause a second toast.
    await pass(1_000);
    expect(toast).toHaveBeenCalledTimes(1);
  });

  it('follows the chosen order although a late answer names another', async () => {
    const [other, chosen] = [await leftOpen(), add()];
    // The answer on the order followed before arrives once the member has chosen the other. It
    // must not take its place, or the payment of the chosen one would go untold.
    service.faults.set(query(other), { delayMs: 1_000, times: 1 });
    const screen = await openScreen();
    await screen.resumePayment({ orderId: chosen });
    await pass(1_000);
    shop.pay(chosen);
    await leaveAndReturn();
    expect(toast).toHaveBeenCalledTimes(1);
  });
});

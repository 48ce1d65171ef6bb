/*
 * Renders the store page with made-up view props and checks which text and which buttons each
 * state offers. The flow behind the page is left out; mock actions take its place.
 */
import { fireEvent, render, screen, within } from '@testing-library/react-native';

import { productOf } from '@/tests/fixtures/product';

import VeltraneStorePage, { type StorePageProps } from './VeltraneStorePage';

const plan = productOf('MONTHLY');
const pack = productOf('TRAFFIC_RESET');
const actions = { onBack: jest.fn(), onSelect: jest.fn(), onRetry: jest.fn(), onOpenOrders: jest.fn() };

/**
 * Starts from a ready page with one monthly plan; props come last in the JSX, so a case overrides
 * just what it names.
 */
function show(props: Partial<StorePageProps>) {
  const member = { tier: '—', detail: '', statusLabel: '未订阅' };
  const facts = { renewing: false, resetEligible: false, quotaAmount: null, resetAmount: null };
  render(<VeltraneStorePage {...actions} {...facts} items={[plan]} member={member} state="ready" {...props} />);
}

/**
 * The first two buttons, back and '购买记录', are there in every case, so they are cut off and only
 * the offers remain.
 */
const buttons = () => screen.getAllByRole('button').map(({ props }) => String(props['accessibilityLabel'])).slice(2);

// Loading and error appear twice, with and without items: a held list must outlast both. In the
// last row the pack comes first in items, yet its button is expected after the plan's.
test.each<[Partial<StorePageProps>, string, string[]]>([
  [{ state: 'loading', items: [] }, '正在读取套餐…', []],
  [{ state: 'loading' }, '¥28 CNY / 月', ['立即购买']],
  [{ state: 'error', items: [] }, '套餐读取失败', ['重新读取']],
  [{ state: 'error' }, '每期流量额度由账号所有套餐共用。', ['立即购买']],
  [{ state: 'unconfigured', items: [] }, '购买功能暂不可用，请稍后再来', ['重新读取']],
  [{ state: 'unconfigured' }, '购买功能暂不可用，请稍后再来', []],
  [{ items: [pack] }, '暂无套餐', []],
  [{ items: [{ ...pack, salability: 'OFF' }], resetEligible: true }, '暂无套餐', []],
  [{ items: [pack], resetEligible: true }, '恢复当期流量额度', ['购买重置包']],
  [{ items: [pack, plan], resetEligible: true, renewing: true, quotaAmount: '9 GB' }, '每31天9 GB，账号所有套餐共用。', ['立即续购', '购买重置包']],
])('case %# shows its text and offers only its buttons', (props, text, offered) => {
  show(props);
  expect(screen.getByText(text)).toBeVisible();
  expect(buttons()).toEqual(offered);
});

test('a plan that cannot be bought is listed, and cannot be chosen', () => {
  // Four plans, each unfit for sale for a different reason, then a good one. The empty
  // displayPrice of B gives the single '—'.
  const items = [productOf('YEARLY', { availablePaymentMethods: [] }), productOf('TWO_YEAR', { salability: 'OFF' }), { ...plan, productId: 'A', paymentAmount: '' }, { ...plan, productId: 'B', displayPrice: '' }, plan];
  show({ items, renewing: true });
  expect(buttons()).toEqual([...Array<string>(4).fill('暂不可售'), '立即续购']);
  expect(screen.getByText('—')).toBeVisible();
  // Every card is pressed, but just the last press may arrive, and with the product as its sole
  // argument.
  for (const card of screen.getAllByTestId(/^store.product/)) fireEvent.press(within(card).getByRole('button'));
  expect(actions.onSelect.mock.calls).toEqual([[plan]]);
});

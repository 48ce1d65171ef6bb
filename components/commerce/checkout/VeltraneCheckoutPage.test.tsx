/*
 * Renders the whole checkout page from plain props and checks what a buyer can read and press.
 * Each case starts from one ready state and changes a few props, so the footer, the cards and the
 * dialog are tested together without a flow behind them.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';
import { Modal } from 'react-native';

import { productOf } from '@/tests/fixtures/product';

import VeltraneCheckoutPage, { type CheckoutPageProps } from './VeltraneCheckoutPage';

type Change = Partial<CheckoutPageProps>;

/**
 * A state in which the purchase can go ahead. Its confirm is null, so the dialog's own 确认并付款
 * button is not drawn and the footer's is the only one by that name.
 */
const READY: CheckoutPageProps = {
  state: 'ready',
  item: productOf('MONTHLY'),
  account: 'member',
  currentValidUntil: '',
  renewing: false,
  subscriptionKnown: true,
  resetUntil: '',
  method: 'WECHAT',
  submitting: false,
  locked: false,
  message: null,
  requiresPreview: false,
  blockedReason: null,
  confirm: null,
  onBack: jest.fn(),
  onSubmit: jest.fn(),
  onRetry: jest.fn(),
  onOpenOrders: jest.fn(),
  onConfirmPay: jest.fn(),
  onSelectMethod: jest.fn(),
  onConfirmClose: jest.fn(),
};

const page = (change: Change) => <VeltraneCheckoutPage {...READY} {...change} />;

// The mocks in READY are shared by all tests, so their calls must be wiped or the counts would add
// up.
beforeEach(() => jest.clearAllMocks());

test.each<[Change, string, boolean]>([
  [{}, '首次订阅或订阅已到期，从实际开通时间起算。', true],
  [{ subscriptionKnown: false }, '会员状态暂时无法取得，有效期以实际开通结果为准。', true],
  [{ item: productOf('TRAFFIC_RESET') }, '暂时无法确认', true],
  [{ item: productOf('YEARLY', { availablePaymentMethods: ['CARD'] }), method: null }, 'CARD', false],
  [{ item: productOf('YEARLY', { salability: 'OFF' }) }, '暂不可售', false],
  [{ blockedReason: '套餐已到期，请先续费。' }, '套餐已到期，请先续费。', false],
  [{ blockedReason: '-', message: { text: '操作过于频繁', tone: 'error', orders: {} } }, '查看购买记录', false],
  [{ locked: true }, '确认并付款', false],
])('case %# shows its text, and takes or refuses the tap', (change, text, isTaken) => {
  render(page(change));
  expect(screen.getByText(text)).toBeVisible();
  // Found by its accessibility label, which stays the same in the case where the button reads
  // 暂不可售.
  fireEvent.press(screen.getByRole('button', { name: '确认并付款' }));
  expect(READY.onSubmit).toHaveBeenCalledTimes(isTaken ? 1 : 0);
});

test('the confirmation closes by its cross and by the back button, but not while the order is sent', () => {
  const confirm = { reset: false, name: '月付套餐', amount: '19.90', lines: [], note: '付款后不退款。' };
  const tryToClose = () => {
    fireEvent.press(screen.getByRole('button', { name: '关闭' }));
    fireEvent(screen.UNSAFE_getByType(Modal), 'requestClose');
  };
  // First both ways out are tried during submission, then again after it. Only the second round
  // may reach the callback, hence exactly two calls, 'x' before 'back'.
  render(page({ confirm, submitting: true }));
  tryToClose();
  screen.rerender(page({ confirm }));
  tryToClose();
  expect(screen.getByText('¥19.9')).toBeVisible();
  expect(jest.mocked(READY.onConfirmClose).mock.calls).toEqual([['x'], ['back']]);
});

/*
 * Runs the product list from request to display name against a test shop, under fake timers. One
 * test follows the payment switch through replies that refuse or list products; the other feeds
 * faulty items to the reader and then looks names up.
 */
import { draftOf, enterShop, settle, type Buyer } from '@/tests/fixtures/buyer';
import { paymentSwitch } from '@/utils/commerce/payment-switch';
import { fetchProducts, productName, productNames, readProducts } from '.';

let buyer: Buyer;
beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});
afterEach(() => jest.useRealTimers());

const products = async () => readProducts(await settle(fetchProducts()));

test('the list of products moves the payment switch both ways', async () => {
  buyer.shop.config.purchaseEnabled = false;
  expect([await products(), paymentSwitch()]).toEqual([[], 'off']);
  buyer.shop.config.purchaseEnabled = true;
  const { productId, planVersion, priceSnapshotId } = draftOf();
  expect((await products())[0]).toMatchObject({ productId, planVersion, priceSnapshotId, paymentAmount: '28.00' });
  expect(paymentSwitch()).toBe('on');
});

test('an incomplete product does not hide the others, nor give an order an empty name', async () => {
  // The null item is dropped. The monthly one has an id and so is kept, with empty lists and an
  // empty name.
  const items = [null, { productId: 'MONTHLY', planVersion: 1 }, { productId: 'YEARLY', planVersion: 2, displayName: '畅享年' }];
  buyer.faults.set('GET /api/v1/subscription/products', { body: { code: 0, data: { items } } });
  const listed = await products();
  expect(listed).toMatchObject([{ availablePaymentMethods: [], benefitHighlights: [] }, { productId: 'YEARLY' }]);

  // Version 1 of YEARLY is not listed and MONTHLY has an empty name, so both get generic names.
  // 'constructor' would find an inherited member if the fallback were a plain object.
  const orders = [['YEARLY', 2], ['YEARLY', 1], ['MONTHLY', 1], ['constructor', 1]] as const;
  const names = orders.map(([productId, planVersion]) => productName(productNames(listed), productId, planVersion));
  expect(names).toEqual(['畅享年', '年付套餐', '月付套餐', '会员套餐']);
});

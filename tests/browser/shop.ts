import type { Page } from 'playwright-core';
import { button, openTab } from './tunnel';

/** From any of the dashboard's pages. */
export async function openStore(page: Page): Promise<void> {
  await openTab(page, '设置');
  await button(page, '商店').click();
}

/** From the store to the checkout. */
export async function choosePlan(page: Page, productId = 'MONTHLY'): Promise<void> {
  await page.getByTestId(`store.product.${productId}`).getByRole('button').click();
  await page.getByRole('radiogroup').waitFor();
}

/** Taps a button that leads to the payment page, and gives the tab in which it opens. */
export async function openPaymentPage(page: Page, name = '确认并付款'): Promise<Page> {
  const [tab] = await Promise.all([page.context().waitForEvent('page'), button(page, name).click()]);
  return tab;
}

/** From the dashboard to an unpaid order. The app moves on to the orders; the payment page's tab is given. */
export async function orderPlan(page: Page, productId = 'MONTHLY'): Promise<Page> {
  await openStore(page);
  await choosePlan(page, productId);
  return openPaymentPage(page);
}

/** Ends the payment on its page, and closes the tab. */
export async function payOn(tab: Page, choice: '确认付款' | '付款失败' = '确认付款'): Promise<void> {
  await button(tab, choice).click();
  await tab.getByRole('heading', { name: choice === '确认付款' ? '付款成功' : '付款未完成' }).waitFor();
  await tab.close();
}

/** On the screen that asks for a code. */
export async function redeem(page: Page, code: string): Promise<void> {
  await page.getByRole('textbox', { name: '序号' }).fill(code);
  await button(page, '确认兑换').click();
}

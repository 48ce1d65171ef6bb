/** An order's payment page inside the app: which addresses it may open, its QR picture, and when it has been paid. */
export { createCashierFlow, type CashierFlow } from './flow';
export { PAGE_SCRIPT } from './page-script';

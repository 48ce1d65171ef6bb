export { createCheckoutFlow, type CheckoutFlow } from './flow';
export type { CheckoutMessage } from './state';
export { checkoutView, type CheckoutView, type ConfirmView } from './view';

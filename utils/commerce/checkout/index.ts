export { createCheckoutFlow, type CheckoutFlow } from './flow';
export type { CheckoutMessage, CheckoutState } from './state';
export { checkoutView, type CheckoutView, type ConfirmView } from './view';

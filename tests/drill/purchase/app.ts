/** As much of the app as the drill works with. Only `process.ts` loads it, afresh for every start. */
export { useColdRecovery, usePaymentSwitchSync } from '@/hooks/usePurchaseStart';
export { changeAppState } from '@/tests/platform/app-state';
export { setHttpFetch } from '@/tests/platform/http';
export { native } from '@/tests/platform/native-modules';
export { createCashierFlow } from '@/utils/commerce/cashier';
export { checkoutView, createCheckoutFlow } from '@/utils/commerce/checkout';
export { createOrdersFlow, orderCards, orderNotices } from '@/utils/commerce/orders';
export { withSubmitLock } from '@/utils/commerce/purchase/lock';
export { systemClock } from '@/utils/common/clock';
export { getDeviceFingerprint } from '@/utils/credentials/device-identity';
export { tokenManager } from '@/utils/credentials/token-manager';
export { setGlobalToastManager } from '@/utils/notices/toast';

/** It is most of the app, so it is set up only by the start that looks at it. */
export const loadDashboard = () => import('./dashboard');

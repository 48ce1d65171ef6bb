import { router } from 'expo-router';
import { useEffect } from 'react';
import { onAppStateChange } from '@/platform/app-state';
import { afterInteractions } from '@/platform/interactions';
import { BRAND_FEATURES } from '@/utils/brand';
import { startSuccessText } from '@/utils/commerce/order-view';
import { refreshPaymentConfig, resetPaymentConfig } from '@/utils/commerce/payment-switch';
import { coldRecover } from '@/utils/commerce/purchase';
import { showToast } from '@/utils/notices/toast';

// Both begin once the home page is drawn, which needs nothing of the store.

/** Keeps the payment switch up to date while a member is signed in, and forgets it when he leaves. */
export function usePaymentSwitchSync(isAuthenticated: boolean): void {
  useEffect(() => {
    if (!isAuthenticated) return;
    const cancel = afterInteractions(() => void refreshPaymentConfig('cold'));
    const stopListening = onAppStateChange((state) => {
      if (state === 'active') void refreshPaymentConfig('foreground');
    });
    return () => {
      cancel();
      stopListening();
      resetPaymentConfig();
    };
  }, [isAuthenticated]);
}

/** Brings back into sight a purchase that the member left open when the app last ran. */
export function useColdRecovery(isAuthenticated: boolean): void {
  useEffect(() => {
    if (!isAuthenticated || !BRAND_FEATURES.reservation) return;
    let isCurrent = true;
    async function recover(): Promise<void> {
      const result = await coldRecover();
      if (!isCurrent) return;
      if (result.action === 'toast') showToast(startSuccessText(result.order), 'success');
      if (result.action === 'orders') router.navigate('/(app)/kelo-orders');
    }
    const cancel = afterInteractions(() => void recover());
    return () => {
      cancel();
      isCurrent = false;
    };
  }, [isAuthenticated]);
}

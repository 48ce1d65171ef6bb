import { Redirect, Stack } from 'expo-router';

import { LoadingView } from '@/components/ui';
import { useAuth } from '@/hooks/useAuth';
import { useColdRecovery, usePaymentSwitchSync } from '@/hooks/usePurchaseStart';

/** The screens of a signed-in member. A sign-out on any of them leads to the sign-in screen. */
export function AppLayout() {
  const { isAuthenticated, isLoading } = useAuth();
  usePaymentSwitchSync(isAuthenticated);
  useColdRecovery(isAuthenticated);
  if (isLoading) return <LoadingView />;
  if (!isAuthenticated) return <Redirect href="/(auth)/login" />;
  return <Stack screenOptions={{ headerShown: false }} />;
}

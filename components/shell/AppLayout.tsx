import { Redirect, Stack } from 'expo-router';

import { LoadingView } from '@/components/ui';
import { useAuth } from '@/hooks/useAuth';

/** The screens of a signed-in member. A sign-out on any of them leads to the sign-in screen. */
export function AppLayout() {
  const { isAuthenticated, isLoading } = useAuth();
  if (isLoading) return <LoadingView />;
  if (!isAuthenticated) return <Redirect href="/(auth)/login" />;
  return <Stack screenOptions={{ headerShown: false }} />;
}

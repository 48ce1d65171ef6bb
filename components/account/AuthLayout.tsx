import { Redirect, Stack, useSegments } from 'expo-router';

import { useAuth } from '@/hooks/useAuth';

/** The screens of a visitor. A signed-in member may only finish the reset of a password here. */
export function AuthLayout() {
  const { isAuthenticated } = useAuth();
  const screen = useSegments().at(-1);
  if (isAuthenticated && screen !== 'reset-password') return <Redirect href="/(app)/dashboard" />;
  return <Stack screenOptions={{ headerShown: false }} />;
}

import { Redirect } from 'expo-router';

import { LoadingView } from '@/components/ui';
import { useAuth } from '@/hooks/useAuth';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { currentBrand } from '@/utils/backend/runtime-config';

import VeltraneSplash from './VeltraneSplash';

/** Where every start goes: on to the dashboard with a session, to the sign-in without one. */
export function IndexRoute() {
  const { isAuthenticated, isLoading } = useAuth();
  return (
    <>
      {/* It stays below the redirect, or the screen would be blank until the next one is drawn. */}
      {currentBrand() === BUILT_IN_BRAND_ID ? <VeltraneSplash /> : <LoadingView testID="app.loading" />}
      {!isLoading && <Redirect href={isAuthenticated ? '/(app)/dashboard' : '/(auth)/login'} />}
    </>
  );
}

import { Redirect } from 'expo-router';
import { type ReactNode } from 'react';

import KeloScreenBoundary from '@/components/branded/KeloScreenBoundary';
import { BRAND_FEATURES } from '@/utils/brand';

interface CommerceRouteProps {
  /** The route's name, for the log. */
  label: string;
  feature?: 'reservation' | 'promoCode';
  children: ReactNode;
}

/** Under a brand without the feature the children are never mounted, so they load nothing. */
export function CommerceRoute({ label, feature = 'reservation', children }: CommerceRouteProps) {
  if (!BRAND_FEATURES[feature]) return <Redirect href="/(app)/dashboard" />;
  return <KeloScreenBoundary label={label}>{children}</KeloScreenBoundary>;
}

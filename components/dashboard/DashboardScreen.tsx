/*
 * Calls the dashboard hook once, then lets the running brand decide which view builder shapes its
 * sources and which layout draws the result; the same toast goes to either layout.
 */
import { useDashboard } from '@/hooks/useDashboard';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { currentBrand } from '@/utils/backend/runtime-config';
import { dashboardView } from '@/utils/dashboard';
import { legacyView } from '@/utils/dashboard/legacy/view';

import { BrandedDashboard } from './BrandedDashboard';
import { LegacyDashboard } from './legacy/LegacyDashboard';

/** One controller, drawn in the layout of the running brand. */
export function DashboardScreen() {
  const { sources, toast } = useDashboard();
  // The hook has already run by here, so both returns keep the same order of hooks.
  if (currentBrand() === BUILT_IN_BRAND_ID) return <BrandedDashboard toast={toast} view={dashboardView(sources)} />;
  return <LegacyDashboard toast={toast} view={legacyView(sources)} />;
}

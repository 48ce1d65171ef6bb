import { auth } from '@/utils/account/auth';
import { createDashboard, type Dashboard } from './dashboard';

let current: Dashboard | null = null;

/** The dashboard of whoever is signed in: the same one for all its screens, until the sign-out. */
export function dashboardOfSession(): Dashboard {
  if (current) return current;
  const dashboard = createDashboard();
  const stopFollowing = auth.subscribe(() => {
    if (auth.getState().session) return;
    stopFollowing();
    current = null;
    dashboard.end();
  });
  current = dashboard;
  return dashboard;
}

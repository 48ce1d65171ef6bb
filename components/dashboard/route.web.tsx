import { useEffect, useState, type ComponentType } from 'react';

import { LoadingView } from '@/components/ui';

type Loaded = { DashboardScreen: ComponentType } | { error: unknown } | null;

/** A browser reads all of a script before it runs any, so the dashboard comes in a script of its own. */
export function DashboardRoute() {
  const [loaded, setLoaded] = useState<Loaded>(null);
  useEffect(() => {
    import('./DashboardScreen').then(setLoaded, (error: unknown) => setLoaded({ error }));
  }, []);
  if (!loaded) return <LoadingView />;
  if ('error' in loaded) throw loaded.error;
  return <loaded.DashboardScreen />;
}

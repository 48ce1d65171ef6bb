import { useNavigation } from 'expo-router';
import { useEffect, useState } from 'react';

import { useRouteText } from '@/hooks/useRouteText';
import { useSteadyHandler } from '@/hooks/useSteadyHandler';

const SHOWN_MS = 3600;

/** Whether to say that the password was reset: for a moment, once for every arrival from there. */
export function useResetNotice(onArrival: () => void): boolean {
  const notice = useRouteText('notice');
  // The screen's own navigation, as the router throws while the app is still starting on this screen.
  const navigation = useNavigation<{ setParams(params: { notice: string }): void }>();
  const [isShown, setShown] = useState(false);
  const arrive = useSteadyHandler(onArrival);

  useEffect(() => {
    if (notice !== 'password-reset-success') return;
    arrive();
    setShown(true);
    navigation.setParams({ notice: '' });
  }, [notice, navigation, arrive]);

  useEffect(() => {
    if (!isShown) return;
    const timer = setTimeout(() => setShown(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isShown]);

  return isShown;
}

import { useNavigation } from 'expo-router';
import { useEffect, useState } from 'react';

import { useRouteText } from '@/hooks/useRouteText';
import { useSteadyHandler } from '@/hooks/useSteadyHandler';

const SHOWN_MS = 3600;

/**
 * Tells of every arrival from a screen that sends the member to sign in, and with which name if it knows. The result is
 * whether to say that the password was reset: for a moment, once for every arrival from there.
 */
export function useArrival(onArrival: (username: string | null) => void): boolean {
  const notice = useRouteText('notice');
  const username = useRouteText('username');
  // The screen's own navigation, as the router throws while the app is still starting on this screen.
  const navigation = useNavigation<{ setParams(params: { notice: string; username: string }): void }>();
  const [isShown, setShown] = useState(false);
  const arrive = useSteadyHandler(onArrival);

  useEffect(() => {
    if (notice !== 'password-reset-success' && notice !== 'try-sign-in') return;
    arrive(username);
    setShown(notice === 'password-reset-success');
    navigation.setParams({ notice: '', username: '' });
  }, [notice, username, navigation, arrive]);

  useEffect(() => {
    if (!isShown) return;
    const timer = setTimeout(() => setShown(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isShown]);

  return isShown;
}

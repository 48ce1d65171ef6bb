import { router, useLocalSearchParams } from 'expo-router';
import { useEffect, useState } from 'react';

const SHOWN_MS = 3600;

/** Whether to say that the password was reset: for a moment, once for every arrival from there. */
export function useResetNotice(): boolean {
  const { notice } = useLocalSearchParams<{ notice?: string }>();
  const [isShown, setShown] = useState(false);

  useEffect(() => {
    if (notice !== 'password-reset-success') return;
    setShown(true);
    router.setParams({ notice: '' });
  }, [notice]);

  useEffect(() => {
    if (!isShown) return;
    const timer = setTimeout(() => setShown(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isShown]);

  return isShown;
}

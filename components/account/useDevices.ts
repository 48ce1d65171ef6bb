import { useFocusEffect } from 'expo-router';
import { useCallback, useMemo, useRef, useState } from 'react';

import { getDevices, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

import { readDevices } from './device-item';

/** The devices of the account, loaded whenever the screen comes to the front. */
export function useDevices() {
  const [result, setResult] = useState<MemberApiResult | null>(null);
  /** The service may list them for some seconds more, and would refuse to remove them again. */
  const [removedIds, setRemovedIds] = useState<readonly string[]>([]);
  const lastLoad = useRef(0);

  const load = useCallback(async () => {
    lastLoad.current += 1;
    const own = lastLoad.current;
    const loaded = await callWithMemberAuth(getDevices);
    // A late reply would bring a removed device back.
    if (own === lastLoad.current) setResult(loaded);
  }, []);
  useFocusEffect(useCallback(() => void load(), [load]));

  function retry(): void {
    setResult(null);
    void load();
  }

  const devices = useMemo(
    () => readDevices(result?.data).filter(({ authorizationId }) => !removedIds.includes(authorizationId)),
    [result, removedIds],
  );
  const noteRemoved = (authorizationId: string) => setRemovedIds((ids) => [...ids, authorizationId]);
  return { result, devices, load, retry, noteRemoved };
}

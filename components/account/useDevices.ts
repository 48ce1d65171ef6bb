import { useFocusEffect } from 'expo-router';
import { useCallback, useMemo, useRef, useState } from 'react';

import { ANSWER_LAG_MS } from '@/settings/backend';
import { isWithin } from '@/utils/common/clock';
import { getDevices, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

import { type DeviceUiItem, readDevices } from './device-item';

/** The backend may list a device for a while after its removal, and would refuse to remove it again. */
const removedAt = new Map<string, number>();
const noteRemoved = (authorizationId: string) => void removedAt.set(authorizationId, Date.now());
const isRemoved = ({ authorizationId }: DeviceUiItem) =>
  isWithin(ANSWER_LAG_MS, removedAt.get(authorizationId) ?? -Infinity);

/** The devices of the account, loaded whenever the screen comes to the front. */
export function useDevices() {
  const [result, setResult] = useState<MemberApiResult | null>(null);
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

  const devices = useMemo(() => readDevices(result?.data).filter((device) => !isRemoved(device)), [result]);
  return { result, devices, load, retry, noteRemoved };
}

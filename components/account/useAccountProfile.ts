/*
 * Loads the member's profile on mount and again whenever the caller runs `load`, and keeps
 * progress, name and address in one state object so that they change together.
 */
import { useCallback, useEffect, useState } from 'react';

import { useSingleRun } from '@/hooks/useSingleRun';
import { asRecord, asText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getAccountProfile } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

export type ProfileState = 'loading' | 'ok' | 'failed';

/** The name and address of the signed-in member. */
export function useAccountProfile() {
  const [profile, setProfile] = useState({ state: 'loading' as ProfileState, account: '', email: null as string | null });
  const [, run] = useSingleRun();

  // Must keep its identity between renders, since the effect below loads again whenever it
  // changes.
  const load = useCallback(
    () =>
      run(async () => {
        // Drops the old values first, so a reload never shows them as current.
        setProfile({ state: 'loading', account: '', email: null });
        logApp('info', '[VPN-279.dm.profile] fire');
        const { ok, data, httpStatus } = await callWithMemberAuth(getAccountProfile);
        logApp('info', '[VPN-279.dm.profile] land', { ok, http: httpStatus });
        const { username, email } = asRecord(data) ?? {};
        // A successful reply without data counts as failed. Data without a user name is still
        // 'ok', with an empty account.
        setProfile({ state: ok && data ? 'ok' : 'failed', account: asText(username) ?? '', email: asText(email) });
      }),
    [run],
  );
  useEffect(() => void load(), [load]);

  return { ...profile, load };
}

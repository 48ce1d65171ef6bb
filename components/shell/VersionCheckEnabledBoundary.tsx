import { type ReactNode } from 'react';

import { useVersionCheck } from '@/hooks/useVersionCheck';

import { UpdatePrompt } from './UpdatePrompt';

/** Keeps checking whether this version is supported, and offers the update over the whole app. */
export function VersionCheckEnabledBoundary({ children }: { children: ReactNode }) {
  const { status, dismissed, latestVersion, dismiss, openUpdate } = useVersionCheck();
  const forced = status === 'force_update';
  return (
    <>
      {children}
      <UpdatePrompt
        forced={forced}
        latestVersion={latestVersion}
        onDismiss={dismiss}
        onUpdate={openUpdate}
        visible={(forced || status === 'recommend_update') && !dismissed}
      />
    </>
  );
}

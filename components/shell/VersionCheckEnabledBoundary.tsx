/*
 * Wraps the app and turns the result of the version check into one of two views. Usually the
 * children stay mounted with a prompt over them; under stricter conditions a full screen takes
 * their place.
 */
import { type ReactNode } from 'react';

import { useVersionCheck } from '@/hooks/useVersionCheck';
import { RELIABLE_UPDATE_MASTER_ENABLED } from '@/settings/update';

import { ForceUpdateScreen } from './ForceUpdateScreen';
import { UpdatePrompt } from './UpdatePrompt';

/** Keeps checking whether this version is supported, and offers the update over the whole app. */
export function VersionCheckEnabledBoundary({ children }: { children: ReactNode }) {
  const { status, dismissed, fromSticky, latestVersion, signedUpdateManifest, dismiss, openUpdate } = useVersionCheck();
  const forced = status === 'force_update';
  // All three conditions must hold. This return leaves the children out, so the app unmounts and
  // loses its local state; a forced status that misses a condition falls through to the prompt,
  // which can be dismissed.
  if (RELIABLE_UPDATE_MASTER_ENABLED && forced && !fromSticky) {
    return (
      <ForceUpdateScreen latestVersion={latestVersion} onUpdate={openUpdate} signedManifestBase64={signedUpdateManifest} />
    );
  }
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

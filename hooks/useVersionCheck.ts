import { useEffect, useSyncExternalStore } from 'react';
import { afterInteractions } from '@/platform/interactions';
import { VERSION_POLL_MS } from '@/settings/update';
import {
  checkVersion,
  dismissUpdate,
  getVersionSnapshot,
  openUpdate,
  pollVersion,
  subscribeVersion,
  watchForegroundForVersion,
  type VersionSnapshot,
} from '@/utils/version-check';

export interface VersionCheckState extends Omit<VersionSnapshot, 'u'> {
  dismiss(): void;
  openUpdate(): Promise<void>;
  checkVersion(): Promise<string>;
}

const operations = { dismiss: dismissUpdate, openUpdate, checkVersion: () => checkVersion() };

/** The last answer about this version. Checks once the caller is drawn, then every ten minutes while it stays and the app is in use. */
export function useVersionCheck(): VersionCheckState {
  const { status, message, latestVersion, signedUpdateManifest, dismissed, fromSticky } = useSyncExternalStore(
    subscribeVersion,
    getVersionSnapshot,
  );
  useEffect(() => {
    const cancelFirst = afterInteractions(() => void checkVersion());
    watchForegroundForVersion();
    const poll = setInterval(pollVersion, VERSION_POLL_MS);
    return () => {
      cancelFirst();
      clearInterval(poll);
    };
  }, []);
  return { status, message, latestVersion, signedUpdateManifest, dismissed, fromSticky, ...operations };
}

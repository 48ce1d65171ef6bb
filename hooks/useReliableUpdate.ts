/*
 * Mirrors the state of the native installer into React and sends orders back to it. State arrives
 * by one first query and then by events, both passing through `readState`; orders go through
 * `steer`, which turns a refusal into false instead of throwing.
 */
import { useEffect, useState } from 'react';
import { openUrl } from '@/platform/open-url';
import { onUpdateInstallerState, updateInstaller, type UpdateInstaller } from '@/platform/reliable-update';
import { RELIABLE_UPDATE_MASTER_ENABLED } from '@/settings/update';
import { asFiniteNumber, asRecord, asText, errorMessage, parseUrl } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

interface InstallerState {
  /** "idle", "downloading", "readyToInstall" and others. */
  state: string;
  /** 0 to 1. */
  progress: number;
  errorCode: string | null;
  fallbackUrl: string | null;
}

/**
 * Takes a value of unknown shape. Null gives the idle state with progress 0, and progress is
 * clamped, so 1.4 becomes 1 and a number that is not finite becomes 0.
 */
function readState(value: unknown): InstallerState {
  const { state, progress, errorCode, fallbackUrl } = asRecord(value) ?? {};
  return {
    state: asText(state) ?? 'idle',
    progress: Math.min(1, Math.max(0, asFiniteNumber(progress) ?? 0)),
    errorCode: asText(errorCode),
    fallbackUrl: asText(fallbackUrl),
  };
}

const isHttpsUrl = (text: string | null): text is string => parseUrl(text)?.protocol === 'https:';

const activeInstaller = () => (RELIABLE_UPDATE_MASTER_ENABLED ? updateInstaller() : null);

/** Resolves to whether the installer took the order. */
async function steer(order: (installer: UpdateInstaller) => Promise<unknown>): Promise<boolean> {
  // With the master switch off this is null too, so the order is not run.
  const installer = activeInstaller();
  if (!installer) return false;
  try {
    // Awaited inside the `try`, so that a rejected promise is caught as well as a direct throw.
    await order(installer);
    return true;
  } catch (error) {
    logApp('warn', '[ReliableUpdate] order refused', { error: errorMessage(error) });
    return false;
  }
}

/** Follows and steers the installation of a new version inside the app. */
export function useReliableUpdate(signedManifest: string | undefined) {
  const [installer, setInstaller] = useState(() => readState(null));
  const { fallbackUrl } = installer;

  useEffect(() => {
    const native = activeInstaller();
    if (!native) return;
    const follow = (value: unknown) => setInstaller(readState(value));
    // Until the installer tells its state, it counts as idle.
    native.getCurrentState().then(follow, () => undefined);
    return onUpdateInstallerState(follow);
  }, []);

  return {
    ...installer,
    enabled: RELIABLE_UPDATE_MASTER_ENABLED && Boolean(signedManifest),
    hasVerifiedFallback: isHttpsUrl(fallbackUrl),
    // Without a manifest this resolves to false and the installer is not asked.
    start: async () => (signedManifest ? steer((native) => native.startUpdateDownload(signedManifest)) : false),
    install: () => steer((native) => native.installVerifiedUpdate()),
    cancel: () => steer((native) => native.cancelUpdate()),
    // The installer goes unused here, but `steer` still demands one, and logs a link that fails to
    // open.
    openFallback: () =>
      steer(async () => {
        if (isHttpsUrl(fallbackUrl)) await openUrl(fallbackUrl);
      }),
  };
}

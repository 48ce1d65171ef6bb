/** Whether a forced update is downloaded and installed inside the app. Off: the update link opens outside it. */
export const RELIABLE_UPDATE_MASTER_ENABLED: boolean = false;

export const VERSION_POLL_MS = 600_000;
export const VERSION_RECHECK_GAP_MS = 60_000;
export const VERSION_CHECK_TIMEOUT_MS = 5_000;

/** Launch work that this build leaves out, to find out what disturbs a start; see `LAUNCH_EFFECTS`. */
export const DISABLED_LAUNCH_EFFECTS: readonly string[] = [];

export const DAILY_REPORT_DELAY_MS = 300_000;
export const DAILY_REPORT_GAP_MS = 86_400_000;

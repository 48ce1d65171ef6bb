/** A release prints into Android's system log, which bug reports, a cable and preinstalled apps read. */
export const isConsolePrivate: boolean = __DEV__;

const drop = () => undefined;

/** For notes that only a developer reads. A release drops them; what the support needs goes to the app log. */
export const devConsole: Pick<Console, 'log' | 'warn' | 'error'> = isConsolePrivate
  ? console
  : { log: drop, warn: drop, error: drop };

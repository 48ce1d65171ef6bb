/** A release prints into Android's system log, which bug reports, a cable and preinstalled apps read. */
export const isConsolePrivate: boolean = __DEV__;

/** Only its developer sees a browser's console. */
export const isConsolePrivate = true;

export const devConsole = console;

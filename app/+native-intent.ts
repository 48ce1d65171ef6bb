/** Thousands of parameters would stop the script for minutes. */
const LONGEST_LINK = 1_000;
/** A screen's name, and its parameters. A group of screens has another kind of name. */
const LINK = /^[^:]+:\/\/\/?([a-z-]+)(\?.*)?$/;
/** Their parameters say whose password is set, or that it was: only the app may tell them so. */
const CLOSED_SCREENS = ['reset-password', 'login'];

/**
 * The router asks this where a link leads. Any page and any app can open one, so it leads to the one screen that it
 * names, or else to the start.
 */
export function redirectSystemPath({ path }: { path: string }): string {
  const [, screen = '', parameters = ''] = (path.length <= LONGEST_LINK && LINK.exec(path)) || [];
  return CLOSED_SCREENS.includes(screen) ? '/' : `/${screen}${parameters}`;
}

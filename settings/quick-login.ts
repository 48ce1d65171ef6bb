/** What every secret of a quick sign-in begins with, as the backend has it: three lower-case letters and an underscore. */
export const QUICK_LOGIN_SECRET_PREFIX = 'vql_';

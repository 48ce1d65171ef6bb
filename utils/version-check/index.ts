export {
  APP_VERSION_TOO_OLD,
  checkVersion,
  isNewerThanApplied,
  pollVersion,
  promptUpdateForTooOld,
  recheckVersion,
  watchForegroundForVersion,
} from './check';
export { openUpdate } from './open-update';
export { parseSticky, stickyAfterSuccess, stickyId, type StickyForceUpdateRecord } from './sticky';
export { dismissUpdate, getVersionSnapshot, subscribeVersion, type VersionSnapshot } from './store';

export { openDoor } from './door';
export { shouldDisableLaunchEffect } from './isolation';
export { startLaunchWork } from './start';

export { shouldDisableLaunchEffect } from './isolation';
export { startLaunchWork } from './start';

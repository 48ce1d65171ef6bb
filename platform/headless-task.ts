import { AppRegistry } from 'react-native';

/** Registers work that the native part may start while no screen is shown. */
export function registerHeadlessTask(name: string, task: (data: unknown) => Promise<void>): void {
  AppRegistry.registerHeadlessTask(name, () => task);
}

/*
 * Hands each task to the simulated side instead of `AppRegistry`.
 */
import { keepHeadlessTask } from './simulated/headless-tasks';

export function registerHeadlessTask(name: string, task: (data: unknown) => Promise<void>): void {
  keepHeadlessTask(name, task);
}

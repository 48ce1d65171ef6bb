export { keepHeadlessTask as registerHeadlessTask } from '@/platform/simulated/headless-tasks';

import 'expo-router/entry';
import { registerTimerWindowHeadlessTask } from '@/utils/tunnel/timer-window';

// Android may start the process for this task alone. No route is loaded then.
registerTimerWindowHeadlessTask();

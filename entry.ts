import 'expo-router/entry';
// It tells how long the script has run, so it must load with the script.
import '@/utils/tunnel/consent-focus';
import { registerTimerWindowHeadlessTask } from '@/utils/tunnel/timer-window';

// Android may start the process for this task alone. No route is loaded then.
registerTimerWindowHeadlessTask();

import { devConsole } from '@/platform/console';
import { afterInteractions } from '@/platform/interactions';
import { setupTokenRefreshListener } from '@/utils/account/push-registration';
import { errorMessage } from '@/utils/common/check';
import { repeatSignOutNotice } from '@/utils/credentials/device-session';
import { checkAndLogLastCrash, installErrorHandlers } from '@/utils/crash';
import { logApp } from '@/utils/logger';
import { runAndroid16PostUpdateProbe } from '@/utils/telemetry/android-update';
import { emitVersionMarker } from '@/utils/telemetry/app-session';
import { runCarrierInfoProbeAndLog } from '@/utils/telemetry/carrier';
import { attempt } from './attempt';
import { scheduleDailyReport } from './daily-report';
import { noteLaunchIsolation, shouldDisableLaunchEffect, type LaunchEffect } from './isolation';
import { joinServices } from './join';
import { initialiseEngineLibrary, relayStartPhases, reportProcessRestart } from './native-engine';
import { listenForNotifications } from './notifications';
import { checkForScriptUpdate } from './script-update';
import { emitPhase4StartupBanner } from './startup-banner';

type Stop = () => void;

const coldStartSteps = () => [
  emitPhase4StartupBanner,
  () => emitVersionMarker('cold_start'),
  () => runCarrierInfoProbeAndLog({ trigger: 'cold-start' }),
  runAndroid16PostUpdateProbe,
  initialiseEngineLibrary,
  reportProcessRestart,
];

/** Starts one listener or timer. One that cannot start is missing, and the app goes on. */
function begin(start: () => Stop, effect?: LaunchEffect): Stop | null {
  if (effect && shouldDisableLaunchEffect(effect)) return null;
  try {
    return start();
  } catch (error) {
    logApp('warn', '[Launch] effect did not start', { effect, error: errorMessage(error) });
    return null;
  }
}

let hasReportedStart = false;

/** Once a process: the member may open the app in it again and again. */
function reportColdStart(): void {
  if (hasReportedStart) return;
  hasReportedStart = true;
  if (!shouldDisableLaunchEffect('startup-crash-check')) {
    checkAndLogLastCrash().catch((error: unknown) => devConsole.error('[ERROR]', '检查崩溃信息失败:', error));
  }
  // For the life of the process: a tunnel is rebuilt also while no screen is drawn.
  begin(relayStartPhases);
  coldStartSteps().forEach((step) => void attempt(step));
}

function beginAfterFirstScreen(): (Stop | null)[] {
  reportColdStart();
  void attempt(repeatSignOutNotice);
  return [begin(checkForScriptUpdate), begin(scheduleDailyReport, 'daily-health-report')];
}

/** They stay for the life of the process: an error may come while no screen is drawn, and a second pair would note it twice. */
let errorHandlers: Stop | null = null;

/** What the app does when it starts; most of it once the first screen is drawn. Returns the function that ends it. */
export function startLaunchWork({ openDashboard }: { openDashboard: () => void }): Stop {
  joinServices();
  noteLaunchIsolation();
  // These cannot wait: what they listen for is told only once.
  const stops = [
    begin(() => listenForNotifications(openDashboard), 'notification-response-listener'),
    begin(setupTokenRefreshListener, 'token-refresh-listener'),
  ];
  errorHandlers ??= begin(installErrorHandlers, 'error-reporting');
  stops.push(afterInteractions(() => stops.push(...beginAfterFirstScreen())));
  return () => stops.forEach((stop) => stop?.());
}

import { devConsole } from '@/platform/console';
import { DISABLED_LAUNCH_EFFECTS } from '@/settings/launch';

/** Launch work that a build can leave out. */
const LAUNCH_EFFECTS = [
  'version-check',
  'notification-response-listener',
  'token-refresh-listener',
  'startup-crash-check',
  'daily-health-report',
  'error-reporting',
] as const;

export type LaunchEffect = (typeof LAUNCH_EFFECTS)[number];

interface LaunchIsolation {
  isActive: boolean;
  requestedTokens: readonly string[];
  appliedEffects: readonly LaunchEffect[];
  invalidTokens: readonly string[];
}

export function resolveIosLocalNetworkLaunchIsolation(requestedTokens: readonly string[]): LaunchIsolation {
  return {
    isActive: requestedTokens.length > 0,
    requestedTokens,
    appliedEffects: LAUNCH_EFFECTS.filter((effect) => requestedTokens.includes(effect)),
    invalidTokens: requestedTokens.filter((token) => !LAUNCH_EFFECTS.some((effect) => effect === token)),
  };
}

const isolation = resolveIosLocalNetworkLaunchIsolation(DISABLED_LAUNCH_EFFECTS);

export function shouldDisableLaunchEffect(effect: LaunchEffect): boolean {
  return isolation.appliedEffects.includes(effect);
}

export function noteLaunchIsolation(): void {
  if (!isolation.isActive) return;
  const list = (names: readonly string[]) => names.join(',') || 'none';
  const { requestedTokens, appliedEffects, invalidTokens } = isolation;
  devConsole.log(
    '[ios-local-network-launch-isolation] local-network launch isolation active ' +
      `requested=${list(requestedTokens)} applied=${list(appliedEffects)} invalid=${list(invalidTokens)}`,
  );
}

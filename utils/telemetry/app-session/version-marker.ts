/*
 * Collects the versions of the build and its scripts and writes them as one log line with the same
 * values attached. `emitVersionMarker` takes a fire point, consults `written` to hold back certain
 * repeats, then builds the payload and joins its fields into text.
 */
import { appInfo } from '@/platform/app-info';
import { devConsole } from '@/platform/console';
import { updates } from '@/platform/updates';
import { asFiniteNumber, asText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

/**
 * Only these are limited to one line per run; others such as 'updates_check' are written at each
 * call.
 */
const ONCE = new Set(['cold_start', 'force_reload']);
const written = new Set<string>();

/**
 * Numbers are tried first, so a version code stays a number in the payload; the fallback stands in
 * for what neither check accepts.
 */
const known = (value: unknown, fallback = 'unknown') => asFiniteNumber(value) ?? asText(value) ?? fallback;

/** Which build and which over-the-air scripts are running. */
export function buildVersionMarkerPayload(firePoint: string) {
  return {
    firePoint,
    versionName: known(appInfo.version()),
    versionCode: known(appInfo.androidVersionCode()),
    scriptBundleHash: known(updates.updateId, 'native'),
    commitSha: known(appInfo.extra('commitSha'), 'local'),
    buildTimestamp: known(appInfo.extra('buildTimestamp')),
    updateRuntimeVersion: known(updates.runtimeVersion),
    channel: known(updates.channel, 'default'),
    platform: appInfo.platform,
    platformVersion: `Android ${known(appInfo.apiLevel())}`,
  };
}

/** Writes the running versions to the app log, so that every report names its build. Never throws. */
export function emitVersionMarker(firePoint: string): void {
  if (ONCE.has(firePoint) && written.has(firePoint)) return;
  // Noted before the writing, so a cold start whose payload throws is not tried again.
  written.add(firePoint);
  try {
    const payload = buildVersionMarkerPayload(firePoint);
    // The list fixes the order in the line, where `updateRuntimeVersion` appears as
    // `runtimeVersion`.
    const fields = [
      ['firePoint', payload.firePoint],
      ['versionName', payload.versionName],
      ['versionCode', payload.versionCode],
      ['scriptBundleHash', payload.scriptBundleHash],
      ['runtimeVersion', payload.updateRuntimeVersion],
      ['channel', payload.channel],
      ['platform', payload.platform],
      ['platformVersion', payload.platformVersion],
      ['commitSha', payload.commitSha],
      ['buildTimestamp', payload.buildTimestamp],
    ];
    logApp('info', `[VersionMarker] ${fields.map((field) => field.join('=')).join(' ')}`, payload);
  } catch (error) {
    devConsole.warn('[VersionMarker] not written:', error);
  }
}

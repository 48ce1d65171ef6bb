import { appInfo } from '@/platform/app-info';
import { devConsole } from '@/platform/console';
import type { JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getAppSessionId } from '@/utils/telemetry/app-session';

const counts = new Map<string, number>();
/** What every marker carries; put together at the first one. */
let common: JsonRecord | null = null;

function commonContext(): JsonRecord {
  const versionCode = appInfo.androidVersionCode();
  return { session_id: getAppSessionId(), ...(versionCode != null && { version_code: versionCode }) };
}

function contextText(context: JsonRecord): string {
  try {
    return JSON.stringify(context);
  } catch {
    // A cycle or a value without a JSON form: the marker still counts.
    return '<unserializable>';
  }
}

/** Counts a diagnostic event and writes it to the app log. Never throws and never waits. */
export function fireMarker(tag: string, ctx?: JsonRecord): void {
  const count = getFireMarkerCount(tag) + 1;
  counts.set(tag, count);
  try {
    const context = { ...(common ??= commonContext()), ...ctx };
    const line = `[FireMarker] tag=${tag} count=${count} ctx=${contextText(context)}`;
    logApp('info', line, { fireMarkerTag: tag, fireMarkerCount: count, ctx: context });
  } catch (error) {
    devConsole.warn('[FireMarker] not written:', tag, error);
  }
}

export function getFireMarkerCount(tag: string): number {
  return counts.get(tag) ?? 0;
}

export function getAllFireMarkerCounts(): Record<string, number> {
  return Object.fromEntries(counts);
}

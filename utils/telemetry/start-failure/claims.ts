import { asTrimmedText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

const AUTO_REPORT_WINDOW_MS = 300_000;
const MAX_CLAIMS = 128;

const claimed = new Set<string>();
const lastReportAt = new Map<string, number>();

/** "attempt" for start attempts; other ids name their trigger before a colon. */
function triggerOf(id: string): string {
  const colon = id.indexOf(':');
  return colon > 0 ? id.slice(0, colon) : 'attempt';
}

function remember(id: string): void {
  claimed.add(id);
  const [oldest] = claimed;
  if (claimed.size > MAX_CLAIMS && oldest !== undefined) claimed.delete(oldest);
}

/**
 * Whether an automatic log report may go out for this failure: once an id, and once a
 * trigger in five minutes.
 */
export function claimStartFailureReport(id: unknown, now = Date.now()): boolean {
  const claim = asTrimmedText(id);
  if (claim === null) return true;
  if (claimed.has(claim)) return false;
  remember(claim);
  const trigger = triggerOf(claim);
  const sinceLastMs = now - (lastReportAt.get(trigger) ?? -Infinity);
  const isThrottled = sinceLastMs >= 0 && sinceLastMs < AUTO_REPORT_WINDOW_MS;
  if (isThrottled) {
    logApp('info', '[VPN592] auto_upload', { outcome: 'throttled', trigger, sinceLastMs, windowMs: AUTO_REPORT_WINDOW_MS });
  } else {
    lastReportAt.set(trigger, now);
  }
  return !isThrottled;
}

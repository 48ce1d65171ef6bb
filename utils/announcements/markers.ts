/*
 * Formats an announcement result as one line with a bracketed tag in front; failures and skips
 * have tags of their own, successes share `AREA`.
 */
import type { AnnouncementParseResult } from './reply';

export const AREA = '[vpn559-ann]';

export function markerFor(result: AnnouncementParseResult): string {
  if (result.kind === 'fail') return `[vpn559-ann-fail] reason=${result.reason} detail=${result.detail}`;
  if (result.kind === 'absent') return `${AREA} ok-absent`;
  return `${AREA} ok-present id=${result.announcement.id} rev=${result.announcement.revision}`;
}

export const skipMarker = (reason: string): string => `[vpn559-ann-skip] reason=${reason}`;

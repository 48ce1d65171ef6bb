import { guarded } from '@/utils/common/guarded';
import type { Connection } from './connection';
import type { MemberRtCause, MemberRtDetectorOptions, MemberRtFields, MemberRtMarker } from './types';

export const MEMBER_RT_MARKER_EVERY_MS = 60_000;

const PLAIN_CODE = /^[A-Za-z0-9_:-]+$/;

type FrequentStage = 'observed' | 'shadow' | 'suppressed';
type TimeByCause = Partial<Record<MemberRtCause, number>>;

export function formatMemberRtMarker({ stage, ...fields }: MemberRtMarker): string {
  const tokens = Object.entries(fields).flatMap(([name, value]) => ((value ?? '') === '' ? [] : `${name}=${value}`));
  return [`[vpn579-rt-${stage}]`, `stage=${stage}`, ...tokens].join(' ');
}

export function formatMemberRtSeconds(seconds: number): string {
  const rounded = Math.round(seconds * 1000) / 1000;
  return String(Number.isInteger(rounded) ? rounded : Number(rounded.toPrecision(6)));
}

/** A code comes from the service, and must not break a marker's tokens apart. */
export function markerCode(code: string | null | undefined): string | undefined {
  if (code == null) return undefined;
  return PLAIN_CODE.test(code) ? code : '-';
}

export function createMarkers({ clock, emit }: MemberRtDetectorOptions, connection: Connection) {
  const lastAt: Record<FrequentStage, TimeByCause> = { observed: {}, shadow: {}, suppressed: {} };

  return {
    /** `lat` is how late the line came that led to the marker. */
    send(stage: string, fields: MemberRtFields, lat = 0): void {
      const { node, net, fg } = connection;
      guarded(() => emit({ stage, ...fields, ...(node !== null && { node }), net, fg, lat }));
    },

    /** Whether one of the markers that every line could bring may be sent now. A yes uses up the minute. */
    takeTurn(stage: FrequentStage, cause: MemberRtCause): boolean {
      const now = clock.now();
      if (now - (lastAt[stage][cause] ?? -Infinity) < MEMBER_RT_MARKER_EVERY_MS) return false;
      lastAt[stage][cause] = now;
      return true;
    },
  };
}

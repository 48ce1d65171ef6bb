import { fireMarker } from '@/utils/fire-marker';

/** Tells the support of one step in the healing of a tunnel that failed its self-check. */
export function emitVpn413HealMarker(phase: string, fields: object): void {
  fireMarker('vpn413-self-heal', { ...fields, phase });
}

/** A time for the log that no setting of the phone's clock moves; null where there is none. */
export function monoNowMs(): number | null {
  return (globalThis as { performance?: { now(): number } }).performance?.now() ?? null;
}

import { asFiniteNumber, asRecord, type JsonRecord } from '@/utils/common/check';

/** A member of the wrong type counts as missing, and a missing one as empty. */
export const recordOf = (value: unknown): JsonRecord => asRecord(value) ?? {};
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const trimmedOf = (value: unknown): string => textOf(value).trim();
export const portOf = (value: unknown): number => asFiniteNumber(value) ?? 0;

export const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65_535;

/** The parts of a ticket's profile that say how to reach and to enter its node. */
export function partsOf(profile: JsonRecord) {
  return {
    server: textOf(profile['server']),
    port: portOf(profile['serverPort']),
    auth: recordOf(profile['auth']),
    params: recordOf(profile['publicParams']),
    sni: textOf(recordOf(profile['publicParams'])['serverName']),
    token: textOf(recordOf(profile['profileSession'])['token']),
  };
}

/** What was left out of a ticket, for the log. It names fields, never their values. */
export interface AdaptationLog {
  droppedLegs: string[];
  alpn: string[];
}

import { asFiniteNumber, asRecord, textOrEmpty, type JsonRecord } from '@/utils/common/check';

/** A member of the wrong type counts as missing, and a missing one as empty. */
export const recordOf = (value: unknown): JsonRecord => asRecord(value) ?? {};
export const trimmedOf = (value: unknown): string => textOrEmpty(value).trim();
export const portOf = (value: unknown): number => asFiniteNumber(value) ?? 0;

/** The parts of a ticket's profile that say how to reach and to enter its node. */
export function partsOf(profile: JsonRecord) {
  return {
    server: textOrEmpty(profile['server']),
    port: portOf(profile['serverPort']),
    auth: recordOf(profile['auth']),
    params: recordOf(profile['publicParams']),
    sni: textOrEmpty(recordOf(profile['publicParams'])['serverName']),
    token: textOrEmpty(recordOf(profile['profileSession'])['token']),
  };
}

/** What was left out of a ticket, for the log. It names fields, never their values. */
export interface AdaptationLog {
  droppedLegs: string[];
  alpn: string[];
}

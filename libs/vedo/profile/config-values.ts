import { asList, asRecord, asTrimmedText, parseJson, type JsonRecord } from '@/utils/common/check';

/**
 * Records of a profile request name an absent member with `undefined`, and the JSON text
 * leaves it out. The order of their members is part of what the native builder reads.
 */
export function orNothing<T extends object>(record: T): T | undefined {
  return Object.values(record).some((value) => value !== undefined) ? record : undefined;
}

export const whenTrue = (value: unknown): true | undefined => (value === true ? true : undefined);
export const trimmed = (value: unknown): string | undefined => asTrimmedText(value) ?? undefined;

/** The trimmed texts of a list, without blanks. */
export function textList(value: unknown): string[] {
  return asList(value)
    .map(asTrimmedText)
    .filter((text) => text !== null);
}

/** A node's configuration as a record, empty when the text holds none. */
export function parseNodeConfig(nodeConfigJson: unknown): JsonRecord {
  return asRecord(typeof nodeConfigJson === 'string' ? parseJson(nodeConfigJson) : null) ?? {};
}

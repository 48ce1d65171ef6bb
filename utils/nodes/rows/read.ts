/*
 * Turns an untrusted node list into typed rows, dropping items without a numeric id and filling
 * other required fields with empty text or 0.
 */
import { asFiniteNumber, asList, asRecord, asText, textOrEmpty, type JsonRecord } from '@/utils/common/check';
import type { IpListNode } from './rows';

/**
 * Undefined, unlike an empty list, lets `expectedExitIpsForNode` go on from `expectedExitIps` to
 * `egressIps`. Items that are not text are left out.
 */
const textsOf = (value: unknown) => (Array.isArray(value) ? value.flatMap((item) => asText(item) ?? []) : undefined);

/**
 * A row with a missing address, port or configuration is kept for display, but `isConnectableNode`
 * refuses it.
 */
function readRow(id: number, row: JsonRecord): IpListNode {
  return {
    id,
    createdAt: textOrEmpty(row['createdAt']),
    updatedAt: textOrEmpty(row['updatedAt']),
    ip: textOrEmpty(row['ip']),
    port: asFiniteNumber(row['port']) ?? 0,
    config: textOrEmpty(row['config']),
    name: textOrEmpty(row['name']),
    region: textOrEmpty(row['region']),
    displayName: asText(row['displayName']) ?? undefined,
    display_name: asText(row['display_name']) ?? undefined,
    publicName: asText(row['publicName']) ?? undefined,
    public_name: asText(row['public_name']) ?? undefined,
    nodeType: textOrEmpty(row['nodeType']),
    expectedExitIps: textsOf(row['expectedExitIps']),
    egressIps: textsOf(row['egressIps']),
  };
}

/** The rows of a node list from outside. What has no id is no row. */
export function readIpList(list: unknown): IpListNode[] {
  return asList(list).flatMap((item) => {
    const row = asRecord(item) ?? {};
    const id = asFiniteNumber(row['id']);
    return id === null ? [] : [readRow(id, row)];
  });
}

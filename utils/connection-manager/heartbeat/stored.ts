/** What heartbeats leave behind for later. All of it is a hint, so a store that fails is taken for an empty one. */
import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asList, asRecord, asText, parseJson } from '@/utils/common/check';

const PREFERRED_IPS_KEY = 'vpn:preferred_ips';
const rotationKey = (nodeId: number) => `vpn:hy2_rotation:${nodeId}`;

/** An endpoint that the backend wants profiles to use. */
export interface PreferredIp {
  address: string;
  port: number;
}

const read = (key: string) => keyValue.get(key).then(asText, () => null);
const write = (key: string, text: string) => keyValue.set(key, text).catch(() => undefined);

export function readPreferredIPs(list: unknown): PreferredIp[] {
  return asList(list).flatMap((entry) => {
    const address = asText(asRecord(entry)?.['address']);
    const port = asFiniteNumber(asRecord(entry)?.['port']);
    return address !== null && port !== null ? [{ address, port }] : [];
  });
}

export async function getPreferredIPs(): Promise<PreferredIp[]> {
  return readPreferredIPs(parseJson((await read(PREFERRED_IPS_KEY)) ?? ''));
}

export function savePreferredIPs(list: readonly PreferredIp[]): Promise<void> {
  return write(PREFERRED_IPS_KEY, JSON.stringify(list));
}

export function getLastSeenHy2RotatedAt(nodeId: number): Promise<string | null> {
  return read(rotationKey(nodeId));
}

export function setLastSeenHy2RotatedAt(nodeId: number, rotatedAt: string): Promise<void> {
  return write(rotationKey(nodeId), rotatedAt);
}

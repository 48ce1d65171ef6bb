/*
 * Turns a node's address and its JSON configuration into a flat list of endpoints to probe, with
 * the direct one first.
 */
import { SK6_DIRECT_TAG } from '@/settings/engine';
import { asFiniteNumber, asList, asRecord, asTrimmedText, parseJson } from '@/utils/common/check';

export interface ProbeTarget {
  serverIp: string;
  serverPort: number;
  nodeConfigJson: string | null;
}

export interface Endpoint {
  protocol: string;
  host: string;
  port: number;
}

/**
 * Gives a list of one or none, so that flatMap drops incomplete legs. The tag names the protocol
 * before the type does; a leg without either, or without server or port, is left out.
 */
function readLeg(entry: unknown): Endpoint[] {
  const leg = asRecord(entry) ?? {};
  const protocol = asTrimmedText(leg.tag) ?? asTrimmedText(leg.type);
  const host = asTrimmedText(leg.server);
  const port = asFiniteNumber(leg.port);
  return protocol !== null && host !== null && port !== null ? [{ protocol, host, port }] : [];
}

/** The node's own address, then each of its legs that names a server and a port. */
export function endpointsOf({ serverIp, serverPort, nodeConfigJson }: ProbeTarget): Endpoint[] {
  const legs = asList(asRecord(parseJson(nodeConfigJson ?? ''))?.protocols);
  return [{ protocol: SK6_DIRECT_TAG, host: serverIp, port: serverPort }, ...legs.flatMap(readLeg)];
}

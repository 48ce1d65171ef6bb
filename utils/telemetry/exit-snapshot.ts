import { asFiniteNumber, asRecord, asText } from '@/utils/common/check';

/** What was last learned of the tunnel's way out. */
export interface ExitSnapshot {
  exitIp?: string;
  exitAsn?: string;
  /** The egress leg's tag. */
  leg?: string;
  nodeId?: number;
  /** How the last video-player probe ended. */
  poAttestationStatus?: string;
  capturedAtMs?: number;
}

const TEXT_FIELDS = ['exitIp', 'exitAsn', 'leg', 'poAttestationStatus'] as const;

let current: ExitSnapshot = {};

/** Takes over the valid fields; missing and invalid ones leave the old value. */
export function recordExitSnapshot(partial: Omit<ExitSnapshot, 'capturedAtMs'>): void {
  const given = asRecord(partial);
  if (!given) return;
  const next: ExitSnapshot = { ...current, capturedAtMs: Date.now() };
  for (const field of TEXT_FIELDS) {
    const text = asText(given[field]);
    if (text !== null) next[field] = text;
  }
  const nodeId = asFiniteNumber(given['nodeId']);
  if (nodeId !== null) next.nodeId = nodeId;
  current = next;
}

/** A copy of the record, or null while nothing but its time is known. */
export function getExitSnapshot(): ExitSnapshot | null {
  const { capturedAtMs, ...facts } = current;
  return Object.keys(facts).length > 0 && capturedAtMs !== undefined ? { ...current } : null;
}

export function resetExitSnapshot(): void {
  current = {};
}

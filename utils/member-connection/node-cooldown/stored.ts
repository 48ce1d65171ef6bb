import { asFiniteNumber, asRecord, asText, parseJson } from '@/utils/common/check';

export const MEMBER_NODE_COOLDOWN_MS = 900_000;
/** Most nodes that cool down at a time. */
export const MAX_COOLED_NODES = 32;

interface Cooldown {
  cooledAt: number;
  deniedLines: number;
}

/** By node id, in the order of first entry. */
export type CooldownTable = Map<number, Cooldown>;

/** Where the cooldowns of an account are stored; null without an account. */
export function memberNodeCooldownStorageKey(brandId: unknown, accountId: unknown): string | null {
  const brand = asText(brandId);
  const account = asFiniteNumber(accountId) ?? 0;
  return brand !== null && account > 0 ? `member_node_cooldown_v1.${brand}.m${account}` : null;
}

export function serialiseCooldowns(table: CooldownTable): string {
  const rows = [...table].map(([nodeId, { cooledAt, deniedLines }]) => ({
    nodeId,
    expiresAt: cooledAt + MEMBER_NODE_COOLDOWN_MS,
    deniedLines,
  }));
  return JSON.stringify(rows);
}

/** Adds the stored cooldowns that still run, unless the table knows a newer one of the same node. */
export function mergeStoredCooldowns(table: CooldownTable, text: string | null, now: number) {
  const rows = parseJson(text ?? '');
  const counts = { loaded: 0, droppedExpired: 0 };
  for (const row of Array.isArray(rows) ? rows.slice(0, MAX_COOLED_NODES) : []) {
    const entry = asRecord(row) ?? {};
    const nodeId = asFiniteNumber(entry['nodeId']) ?? 0;
    const expiresAt = asFiniteNumber(entry['expiresAt']);
    if (nodeId <= 0 || expiresAt === null) continue;
    if (expiresAt <= now) {
      counts.droppedExpired += 1;
      continue;
    }
    // A clock that was set back must not cool a node for longer than usual.
    const cooledAt = Math.min(expiresAt, now + MEMBER_NODE_COOLDOWN_MS) - MEMBER_NODE_COOLDOWN_MS;
    const known = table.get(nodeId);
    if (!known || known.cooledAt < cooledAt) {
      table.set(nodeId, { cooledAt, deniedLines: asFiniteNumber(entry['deniedLines']) ?? 0 });
    }
    counts.loaded += 1;
  }
  return counts;
}

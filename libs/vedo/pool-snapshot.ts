import type { JsonRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { mapTagToProtocolFamily } from '@/utils/tunnel/outbound-tags';

/** A node's own REALITY leg bears its protocol's name. */
const familyOf = (tag: string) => mapTagToProtocolFamily(tag) ?? (tag === 'vless-reality' ? tag : 'other');

function countByFamily(tags: readonly string[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const family of tags.map(familyOf)) counts[family] = (counts[family] ?? 0) + 1;
  return counts;
}

interface PoolState {
  tags: readonly string[];
  changedAgoMs: number;
  selected: string | null;
}

/** Notes in the app log which legs answer at the moment. */
export function firePoolSnapshot(trigger: string, pool: PoolState, context: JsonRecord = {}): void {
  fireMarker('sprint31-active-pool-state-snapshot', {
    trigger,
    active_pool_size: pool.tags.length,
    active_legs_by_kind: countByFamily(pool.tags),
    pool_recently_changed_seconds: pool.changedAgoMs < 0 ? -1 : Math.floor(pool.changedAgoMs / 1000),
    selected_mode: pool.selected,
    selected_node_id: context.selected_node_id ?? null,
    probe_attempt_seq: context.probe_attempt_seq ?? null,
    session_id: context.session_id ?? null,
    platform: 'android',
  });
}

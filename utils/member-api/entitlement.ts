import type { Stop } from '@/utils/common/timers';

let changed = false;
const listeners = new Set<() => void>();

/** Called after a purchase or a redeemed code. */
export function markMemberEntitlementChanged(): void {
  changed = true;
  listeners.forEach((listener) => listener());
}

/** The member may have left the page of the purchase long before. */
export function onMemberEntitlementChanged(listener: () => void): Stop {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Whether the member's plan changed since the last call. */
export function consumeMemberEntitlementChanged(): boolean {
  const before = changed;
  changed = false;
  return before;
}

let changed = false;

/** Called after a purchase or a redeemed code. */
export function markMemberEntitlementChanged(): void {
  changed = true;
}

/** Whether the member's plan changed since the last call. */
export function consumeMemberEntitlementChanged(): boolean {
  const before = changed;
  changed = false;
  return before;
}

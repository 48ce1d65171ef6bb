/** The connection manager has one place for each of its quota hooks. They belong to the screen that connected last. */
let owner: symbol | null = null;
let takeovers = 0;

export const createSlotOwnerToken = (): symbol => Symbol('quota-slot-owner');

export const ownsSlot = (token: symbol): boolean => owner === token;

export function claimSlot(token: symbol): { tookOver: boolean; seq: number } {
  const tookOver = owner !== null && owner !== token;
  if (tookOver) takeovers += 1;
  owner = token;
  return { tookOver, seq: takeovers };
}

/** False, and nothing changes, for one who does not own the slot. */
export function releaseSlot(token: symbol): boolean {
  if (!ownsSlot(token)) return false;
  owner = null;
  return true;
}

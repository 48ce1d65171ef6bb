let inFlight = false;

/** While the tunnel moves to another node, its exit says nothing of either. */
export function markNodeSwitchInFlight(flag: boolean): void {
  inFlight = flag;
}

export const isNodeSwitchInFlight = (): boolean => inFlight;

/** Whether the connection is being switched to another node. Probes stand down meanwhile. */
type SwitchListener = (inFlight: boolean) => void;

let inFlight = false;
let sequence = 0;
const listeners = new Set<SwitchListener>();

function notifyConnectionSwitchState(): void {
  for (const listener of [...listeners]) {
    try {
      listener(inFlight);
    } catch {
      // One listener's failure is not the next one's.
    }
  }
}

/** Takes the flag, from an earlier holder too, and returns the token that releases it. */
export function acquireConnectionSwitchState(): number {
  sequence += 1;
  inFlight = true;
  notifyConnectionSwitchState();
  return sequence;
}

/** False when the token's holder has lost the flag, or nobody holds it. */
export function releaseConnectionSwitchState(token: number): boolean {
  if (!inFlight || token !== sequence) return false;
  inFlight = false;
  notifyConnectionSwitchState();
  return true;
}

export const isConnectionSwitchInFlight = (): boolean => inFlight;

export function subscribeConnectionSwitchState(listener: SwitchListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

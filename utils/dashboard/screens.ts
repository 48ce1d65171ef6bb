/** Dashboards since the app started, and those on screen: more than one is a fault that the logs should show. */
let mounted = 0;
let live = 0;
let inCharge = 0;

/** Counts a screen in; returns its number. */
export function countMount(): number {
  mounted += 1;
  live += 1;
  return mounted;
}

export function countUnmount(): void {
  live -= 1;
}

export const liveMounts = (): number => live;

/** The engine has one place for each handler. They belong to the screen that last opened or found the tunnel. */
export function takeCharge({ mountSeq }: { mountSeq: number }): void {
  inCharge = mountSeq;
}

export const isInCharge = ({ mountSeq }: { mountSeq: number }): boolean => inCharge === mountSeq;

const heirs = new Set<() => void>();

/** Hears when work of a screen that has closed has changed the tunnel. */
export function onTunnelLeftBehind(listener: () => void): () => void {
  heirs.add(listener);
  return () => void heirs.delete(listener);
}

export const tellTunnelLeftBehind = (): void => heirs.forEach((listener) => listener());

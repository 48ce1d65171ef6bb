/** Dashboards drawn since the app started, and those on screen: more than one is a fault that the logs should show. */
let mounted = 0;
let live = 0;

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

import type { VisibleNode } from './visible';

/** Which rows the member has chosen, by id. */
export interface RowSelection {
  isVpnConnected: boolean;
  selectedRegion: number;
  connectedRegion: number | null;
  /** Chosen while connected; the member has yet to confirm the switch. */
  pendingSwitchRegion: number | null;
}

/** The entries that a list marks. */
export function markedNodes(nodes: readonly VisibleNode[], selection: RowSelection) {
  const entryOf = (wanted: number | null) => nodes.find(({ id }) => id === wanted) ?? null;
  const liveRegion = selection.isVpnConnected ? selection.connectedRegion : null;
  return {
    shownSelectedRegion: liveRegion ?? selection.selectedRegion,
    connectedNode: entryOf(liveRegion),
    pendingSwitchNode: entryOf(selection.pendingSwitchRegion),
  };
}

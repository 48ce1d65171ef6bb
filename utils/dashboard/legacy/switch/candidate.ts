import type { Stop } from '@/utils/common/timers';
import type { DashboardContext } from '../../context';
import type { DashboardState } from '../../state';
import { currentRegion } from './pick';

/** Nothing is left to switch: the tunnel is down, or leads there by now. */
const hasHadItsDay = (state: DashboardState): boolean =>
  state.pendingSwitchRegion !== null &&
  (!state.isVpnConnected || state.pendingSwitchRegion === currentRegion(state));

export const forgetOldCandidates = ({ store }: DashboardContext): Stop =>
  store.watch(hasHadItsDay, (isOver) => isOver && store.set({ pendingSwitchRegion: null }));

import { BRAND_FEATURES } from '@/utils/brand';
import { quotaView, type FreeTrafficReading, type QuotaView } from '@/utils/plans/quota';
import { subscriptionKnown } from '@/utils/plans/subscription';
import type { DashboardState } from '../state';
import { deriveKeloConnectGate, type KeloConnectGate } from './gate';

export const currentQuotaView = ({ usageData, subscription }: DashboardState): QuotaView =>
  quotaView(usageData, subscription);

/** Whether the member's plan has an amount for each period. */
export const isPeriodQuotaActive = ({ policy150, expired }: QuotaView): boolean => policy150 && !expired;

export const isSubscribed = ({ subscription }: DashboardState): boolean => subscription?.status === 'ACTIVE';

/** What is left of a paid plan is not known: the free traffic beside it tells nothing of that. */
export const isUsageUnread = (state: DashboardState): boolean => isSubscribed(state) && !state.usageData;

/** Nobody knows whether the member has a paid plan. */
export const isPlanUnread = ({ subscription, usageData }: DashboardState): boolean =>
  !subscriptionKnown(subscription) && !usageData;

export const paidVpnAccess = ({ subscription }: DashboardState): boolean => subscription?.paidVpnAccessEnabled === true;

/**
 * The free traffic as far as it may decide about a connection: as long as nobody knows whether the
 * member has a paid plan, an empty reading must not cut him off.
 */
export const decisiveFreeTraffic = ({ subscription, freeTraffic }: DashboardState): FreeTrafficReading | null =>
  subscriptionKnown(subscription) ? freeTraffic : null;

export function connectGateOf(state: DashboardState): KeloConnectGate {
  const freeTraffic = decisiveFreeTraffic(state);
  return deriveKeloConnectGate({
    isMemberMode: BRAND_FEATURES.memberAuthEnabled,
    isVpnConnected: state.isVpnConnected,
    freeTrafficLoaded: freeTraffic !== null,
    remainingMb: freeTraffic?.remainingMb ?? null,
    paidVpnAccess: paidVpnAccess(state),
    quotaExhausted: currentQuotaView(state).exhausted,
    subscriptionExpired: state.subscription?.status === 'EXPIRED',
    memberNodeCount: state.memberNodes.length,
    // Right after he has bought something, the service may still name none to him.
    memberNodesLoading: state.isLoading || state.planChangedAt !== null,
    redeemHidden: isSubscribed(state),
    memberNodesLoadFailed: state.hasError,
  });
}

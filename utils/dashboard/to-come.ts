import type { DashboardActions } from './actions';

/** The actions that have a place and no work yet. Whoever builds one takes it off this list. */
export const ACTIONS_TO_COME = [
  'openRedeemInput',
  'openRedeemRecords',
  'openUsage',
  'openStore',
  'openOrders',
  'openLogs',
  'openAlwaysOnGuide',
  'openFeedback',
  'openNetworkTest',
  'handleEntitlementGained',
  'scheduleMemberTicketRenewal',
  'endMemberTicketRenewal',
  'performMemberTicketRefresh',
  'armMemberReconnect',
  'disarmMemberReconnect',
  'handleReconnectMember',
  'handleMemberSwitchNode',
  'performMemberSwitch',
  'escalationSwitch',
  'syncMemberNodeUi',
  'cancelMemberNodeSync',
  'clearMemberLineUnavailable',
  'handleMemberAuthzDenied',
  'registerMemberRtLineHandler',
  'unregisterMemberRtLineHandler',
  'noteMemberRtRebuilt',
  'giveUpMemberRt',
  'runMemberRtFetch',
  'handleMemberRtAction',
  'armVpn609PublicIpRefetch',
  'resetVpn413Session',
  'requestVpn413Reevaluation',
  'evaluateVpn413Selfcheck',
  'performVpn413SelfHeal',
  'enterVpn413Terminal',
  'runPostVpnDiagnosticAndMaybeAutoSwitch',
  'buildDiagnosticBaseConfig',
  'onYoutubeStillBroken',
  'openVpn',
  'startVpnForRegion',
  'runVpnOperation',
  'switchRegion',
  'confirmSwitchRegion',
] as const satisfies readonly (keyof DashboardActions)[];

type ActionToCome = (typeof ACTIONS_TO_COME)[number];

export const comesLater = (): undefined => undefined;

export const actionsToCome = Object.fromEntries(ACTIONS_TO_COME.map((name) => [name, comesLater])) as Record<
  ActionToCome,
  typeof comesLater
>;

/** The action for a control, or nothing while it has no work: the control is hidden then. */
export function offered<Action extends (...args: never[]) => unknown>(action: Action): Action | undefined {
  return (action as unknown) === comesLater ? undefined : action;
}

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
  'openAnnouncements',
  'openReservation',
  'offerAlwaysOnGuide',
  'scheduleQuickLoginEnablePrompt',
  'cancelQuickLoginEnablePrompt',
  'cancelMemberAutoRecover',
  'noteAutoRecoverRoundIssued',
  'resetAutoRecoverRounds',
  'noteAutoRecoverAppState',
  'takeMemberReticket',
  'resetMemberReticketForSessionEnd',
  'renewMemberTicketIfDue',
  'noteMemberRtEvent',
  'setMemberRtForeground',
  'setMemberRtNetworkKind',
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
  'resetVpn413Session',
  'requestVpn413Reevaluation',
  'evaluateVpn413Selfcheck',
  'performVpn413SelfHeal',
  'enterVpn413Terminal',
  'recheckDeferredVpn413OnForeground',
  'validateVpnDataPlaneSoft',
  'runPreflightDiagnostic',
  'probeContentPlane',
  'runPostVpnDiagnosticAndMaybeAutoSwitch',
  'resetPostVpnDiagnostic',
  'buildDiagnosticBaseConfig',
  'onYoutubeStillBroken',
  'loadIpListForConnect',
  'startVpnForRegion',
  'runVpnOperation',
  'switchRegion',
  'confirmSwitchRegion',
  'handleKickDevice',
  'handleUpgrade',
  'followAndroid16Advisory',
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

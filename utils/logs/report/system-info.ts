/*
 * Builds the flat record of device, version, network, carrier, feedback and exit facts that goes
 * out with a report. Basic facts fall back to 'unknown', while the optional ones become undefined,
 * which JSON leaves out. The last error and the feedback text are redacted here, before the caller
 * redacts the whole record.
 */
import { appInfo } from '@/platform/app-info';
import { updates } from '@/platform/updates';
import { readAppVersion } from '@/utils/backend/fetch';
import { asText, asTrimmedText } from '@/utils/common/check';
import { redactLogText, redactLogValue } from '@/utils/logger/redaction';
import { deviceClassOf, getLastCarrierSnapshot, type CarrierInfo } from '@/utils/telemetry/carrier';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { FEEDBACK_TAG_OPTIONS, FEEDBACK_TEXT_LENGTH } from './feedback-tags';
import { sources } from './sources';
import type { LogReportOptions } from './types';

function versionText(): string {
  // The runtime version is used only without an Android version code. Version 1.4.0 with code 57
  // reads 1.4.0(57), and with neither it reads 1.4.0(?).
  return `${readAppVersion()}(${appInfo.androidVersionCode() ?? asText(updates.runtimeVersion) ?? '?'})`;
}

function carrierFacts(info: CarrierInfo | undefined) {
  if (!info) return {};
  return {
    carrierSlug: info.carrierSlug || undefined,
    mccMnc: info.networkOperator || undefined,
    deviceClass: deviceClassOf(info),
  };
}

function exitFacts() {
  const { exitIp, exitAsn, leg, nodeId, poAttestationStatus } = getExitSnapshot() ?? {};
  // The node of the exit snapshot comes first, and the last probe's node only fills in for a
  // missing one. The 0 set here for no probe is turned into undefined below.
  const probed = sources.getLastProbeArgs()?.nodeId ?? 0;
  return {
    exitIp,
    exitAsn,
    exitLeg: leg,
    exitNodeId: nodeId ?? (probed > 0 ? probed : undefined),
    poAttestationStatus,
  };
}

function feedbackFacts({ userFeedbackText, feedbackTags = [] }: LogReportOptions) {
  // The limit applies to the trimmed text before redaction, which may change the length again.
  const text = asTrimmedText(userFeedbackText)?.slice(0, FEEDBACK_TEXT_LENGTH);
  // Repeated tags count once and those not among the options are dropped. When none is left, the
  // field is undefined and not an empty list.
  const tags = [...new Set(feedbackTags)].filter((tag) => FEEDBACK_TAG_OPTIONS.some(({ key }) => key === tag));
  return {
    userFeedbackText: text && redactLogText(text, 'admin'),
    feedbackTags: tags.length > 0 ? tags : undefined,
  };
}

/** What support needs to know of the device and its situation; unknown facts are left out. */
export function collectSystemInfo(options: LogReportOptions, networkType: string) {
  const { vpnStatus, lastError } = options;
  return {
    platform: appInfo.platform,
    osVersion: `android ${appInfo.apiLevel() ?? 'unknown'}`,
    deviceModel: appInfo.deviceName() ?? appInfo.deviceModel() ?? 'unknown',
    appVersion: versionText(),
    networkType,
    locale: appInfo.locale() ?? 'unknown',
    timezone: appInfo.timeZone() ?? 'unknown',
    vpnStatus: vpnStatus ?? 'unknown',
    lastError: lastError === undefined ? undefined : String(redactLogValue(lastError, 'lastError', 0, 'admin')),
    ...carrierFacts(getLastCarrierSnapshot()?.info),
    ...feedbackFacts(options),
    ...exitFacts(),
  };
}

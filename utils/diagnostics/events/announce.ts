import { logApp } from '@/utils/logger';
import { reconnectManager } from '@/utils/reconnect-manager';
import { emitDiagnosticEvent, type DiagnosticEventPayload } from './diagnostic-event-bus';

/** Tells that the video site is out of reach, unless the phone has only just changed networks: that explains it. */
export function announceYoutubeStillBroken(
  logTag: '[PublicIP]' | '[PreflightDiagnostic]',
  payload: DiagnosticEventPayload,
): void {
  if (!reconnectManager.isInNetworkHandoverGraceWindow()) return emitDiagnosticEvent('youtube_still_broken', payload);
  const { errorKind, consecutiveFails } = payload;
  logApp('info', `${logTag} youtube_still_broken banner suppressed (handover grace)`, { errorKind, consecutiveFails });
}

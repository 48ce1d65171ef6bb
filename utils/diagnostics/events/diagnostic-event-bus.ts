import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

/** The video site is still out of reach although the tunnel is up. */
type DiagnosticEvent = 'youtube_still_broken';

export interface DiagnosticEventPayload {
  source?: 'public-ip-reach-gate' | 'preflight-diagnostic-diff' | 'outbound-ban-list';
  errorKind?: string;
  consecutiveFails?: number;
  outboundTag?: string;
  nodeId?: number;
}

type Listener = (payload: DiagnosticEventPayload) => void;

const listeners: Record<DiagnosticEvent, Set<Listener>> = { youtube_still_broken: new Set() };

/** Returns what ends the subscription. */
export function subscribeDiagnosticEvent(event: DiagnosticEvent, listener: Listener): () => void {
  listeners[event].add(listener);
  return () => void listeners[event].delete(listener);
}

/** Every listener of this moment has run when it returns. It never throws. */
export function emitDiagnosticEvent(event: DiagnosticEvent, payload: DiagnosticEventPayload): void {
  const { source, errorKind, consecutiveFails, outboundTag, nodeId } = payload;
  const payloadSummary = { source, errorKind, consecutiveFails, outboundTag, nodeId };
  logApp('info', '[diag-bus] event emitted', { event, payloadSummary });
  for (const listener of [...listeners[event]]) {
    try {
      listener(payload);
    } catch (error) {
      logApp('warn', '[diag-bus] listener failed', { event, error: errorMessage(error) });
    }
  }
}

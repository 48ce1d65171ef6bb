import { devConsole } from '@/platform/console';
import { asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { getLatestStartAttemptId } from '@/utils/telemetry/start-failure';
import { fireMarker } from './fire';
import { getConnectionLane } from './lane';
import { keepNativePayload } from './native-payloads';
import { ACCEPTED_NATIVE_TAGS } from './native-tags';

/** What the scripts know and the native part does not. */
function addedContext(tag: string): JsonRecord | null {
  switch (tag) {
    case 'vpn218-sk6direct-suppression':
      return { lane: getConnectionLane() ?? 'legacy' };
    case 'vpn93-smart-mode-config':
    case 'vpn93-profile-digest':
      return { attempt: getLatestStartAttemptId() ?? 'none' };
    default:
      return null;
  }
}

/** Takes a marker that the native part raised; unknown tags are refused. */
export function receiveNativeFireMarker(tag: unknown, ctx?: unknown): void {
  const name = asText(tag);
  if (name === null) return;
  if (!ACCEPTED_NATIVE_TAGS.has(name)) {
    devConsole.warn(`[FireMarker.native] rejected unknown tag=${name}`);
    return;
  }
  const payload = asRecord(ctx);
  if (payload) keepNativePayload(name, payload);
  fireMarker(name, { ...payload, ...addedContext(name) });
}

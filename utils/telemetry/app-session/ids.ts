import { randomBytes, randomUuid } from '@/platform/random';
import { hexEncode } from '@/utils/common/codec';

/** A UUID of version 7: it begins with the time, so sessions sort by their start. */
function uuidV7(now: number, random: Uint8Array): string {
  const time = now.toString(16).padStart(12, '0');
  const bytes = Uint8Array.from(random);
  bytes[0] = ((bytes[0] ?? 0) & 0x0f) | 0x70;
  bytes[2] = ((bytes[2] ?? 0) & 0x3f) | 0x80;
  const tail = hexEncode(bytes);
  return [time.slice(0, 8), time.slice(8), tail.slice(0, 4), tail.slice(4, 8), tail.slice(8)].join('-');
}

let sessionId: string | null = null;

/** Names this run of the app in markers and reports. */
export function getAppSessionId(): string {
  return (sessionId ??= uuidV7(Date.now(), randomBytes(10)));
}

export function nextPlaybackAttemptId(): string {
  return randomUuid();
}

import { asRecord, errorMessage } from '@/utils/common/check';
import type { NativeReason } from '@/utils/tunnel/engine';
import { extractNativeErrorReason } from '@/utils/tunnel/native-error';

export type NativeFailure = Error & { nativeReason: NativeReason; code: unknown };

/** The engine may quote the profile in an error, and the profile holds the member's ticket. */
const QUOTED_PROFILE = /\{[\s\S]*/;

/** A failed native call in a form that may be logged and shown, with its reason attached. */
export function nativeFailure(error: unknown): NativeFailure {
  const failure = new Error(errorMessage(error).replace(QUOTED_PROFILE, '{…}'));
  return Object.assign(failure, { nativeReason: extractNativeErrorReason(error), code: asRecord(error)?.code });
}
